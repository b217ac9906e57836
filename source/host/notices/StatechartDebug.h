// Debugging of statecharts from the development host. Their code reports each step; a host that is connected is told of it, and
// the code then waits until the host lets it go on. There is one session for each statechart of a unit, known by the text of its
// GUID. It ends with the run of the unit, or rather of the unit at the top of its callers.
//
// Any thread may call anything here.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"
#include "core/JQGuid.h"
#include "host/messages/OpCodes.h"
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDR.h"
#include <string>

// What a host is told of a session: kOpStatechartHilite, -UpProbe, -AttachDbg, -SyncDbg or -SyncDbgNoOcc.
using StatechartNotice = RTOpCode;

// What a host asks of a session: kOpStatechartConnectSess, kOpStatechartDisconnectSess or kOpStatechartFireRTExec.
using StatechartRequest = RTOpCode;

class JqVariant;

// The connection to the development host.
class IStatechartHost {
public:
    // Queues a message about that session; the words are the component and the event's kind, or a number of data. *postedInOut stays
    // as it is when no host is connected to the unit, and becomes true when the message is on its way.
    virtual MgErr PostStatechartMessage(OrNull<Gexon*> unit, StatechartNotice op, const std::string& session, int32_t word1, int32_t word2,
                                        bool* postedInOut)
    {
        return kNoErr;
    }
};

extern "C" {

// From the code of statecharts. unitRef points to the server's reference to their unit. *mustWait becomes 1 when the code has to
// wait for *occurrence before it goes on. kNotSupportedErr: there is no server. kArgErr: the reference leads to no unit.
//
// Odd kinds from 1 to 11 begin an activity of the component, the even ones behind them end it.
// kind: from 1 to 12. An odd kind begins an activity, the even one behind it ends it.
OUTSIDE_API MgErr SCDbgNotify(const uint32_t* unitRef, const JQGuidType* statechart, int32_t component, int32_t kind,
                              int32_t* mustWait, uint32_t* occurrence);
OUTSIDE_API MgErr SCDbgUpdateGencodeCluster(const uint32_t* unitRef, const JQGuidType* statechart, int32_t count, OrNull<JqVariant* const*> data,
                                            int32_t* mustWait, uint32_t* occurrence);

}  // extern "C"

// For the host's protocol. A request for a session that doesn't exist is ignored.
void HandleStatechartRTOp(Gexon* unit, LStrHandle session, StatechartRequest op);
// What the messages about a session carry: the activities that have begun, as data of the list's type, and what its code last
// published. Both are copies for the caller, who may leave out either. kArgErr: no such session; nothing is written then.
[[nodiscard]] MgErr GetStatechartDebugSessionData(Gexon* unit, LStrHandle session, OrNull<UHandle*> list, OrNull<JqVariant**> data);
TDR GetStatechartDebugListTD();
void DisconnectStatechartDebugSessions(const JQContext* context);  // its host has gone: nobody waits for it any longer
