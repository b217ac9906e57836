// Debugging of statecharts from the development host. A statechart's code reports each step. If a host is connected, it is notified,
// and the code then waits until the host lets it continue. Each statechart of a unit has a session, identified by the text of its GUID.
// The session ends when the unit's run ends, or that of its topmost caller if it has any.
//
// Any thread may call these functions.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"
#include "core/JQGuid.h"
#include "host/messages/OpCodes.h"
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDR.h"
#include <string>

// A message to the host about a session: kOpStatechartHilite, -UpProbe, -AttachDbg, -SyncDbg or -SyncDbgNoOcc.
using StatechartNotice = RTOpCode;

// A request from the host for a session: kOpStatechartConnectSess, kOpStatechartDisconnectSess or kOpStatechartFireRTExec.
using StatechartRequest = RTOpCode;

class JqVariant;

// The connection to the development host.
class IStatechartHost {
public:
    // Queues a message about a session. The words are the component and the kind of event, or the number of data. *postedInOut becomes
    // true if the message was queued, and is unchanged if no host is connected to the unit.
    virtual MgErr PostStatechartMessage(OrNull<Gexon*> unit, StatechartNotice op, const std::string& session, int32_t word1, int32_t word2,
                                        bool* postedInOut)
    {
        return kNoErr;
    }
};

extern "C" {

// Called by the code of statecharts. unitRef points to the server's reference to their unit. If *mustWait becomes 1, the code has to
// wait for *occurrence before it continues. Return kNotSupportedErr without a server, and kArgErr if the reference doesn't lead to a
// unit.
//
// `kind` is a number from 1 to 12: an odd kind begins an activity of the component, and the next even one ends it.
OUTSIDE_API MgErr SCDbgNotify(const uint32_t* unitRef, const JQGuidType* statechart, int32_t component, int32_t kind,
                              int32_t* mustWait, uint32_t* occurrence);
OUTSIDE_API MgErr SCDbgUpdateGencodeCluster(const uint32_t* unitRef, const JQGuidType* statechart, int32_t count, OrNull<JqVariant* const*> data,
                                            int32_t* mustWait, uint32_t* occurrence);

}  // extern "C"

// Carries out a request that the host has sent. Requests for sessions that don't exist are ignored.
void HandleStatechartRTOp(Gexon* unit, LStrHandle session, StatechartRequest op);
// Gives the data for messages about a session: `list` holds the activities that have begun, in the type GetStatechartDebugListTD, and
// `data` what the code last published. The caller owns both copies, and may pass null for either. Returns kArgErr if there is no such
// session, and then changes nothing.
[[nodiscard]] MgErr GetStatechartDebugSessionData(Gexon* unit, LStrHandle session, OrNull<UHandle*> list, OrNull<JqVariant**> data);
TDR GetStatechartDebugListTD();
void DisconnectStatechartDebugSessions(const JQContext* context);  // call when the host has disconnected, so that no code waits for it
