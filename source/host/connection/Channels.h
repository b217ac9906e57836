// Host and engine name the objects that they talk about by channels. Each side has its own number for each.
#pragma once
#include "host/connection/RTProtocol.h"
#include "linker/graph/KindNames.h"
#include "units/graph/DownLoadableLinkObj.h"

struct ChanInfo {
    uint32_t cookie;           // the engine's number
    uint32_t connectionCookie;
    uint32_t hostChannel;      // the host's; 0 until it has said
    DownLoadableWatcher linkObj;
    ChanInfo* next;  // of the protocol's
};

// A flag of units with which a host watches a wire. They go with him, also when the wire has gone before.
constexpr uint64_t kSentAsProbe = 1 << 18;

DownLoadableLinkObj* LinkObjOfDataSpace(OrNull<DataSpace*> dataSpace);  // of the unit that runs in it; null: none

// Null: there is no such channel. *info, where given, gets its record or null.
DownLoadableLinkObj* LookupChannel(OrNull<RTProtocol*> protocol, uint32_t channelOrNone, OrNull<ChanInfo**> info = nullptr);
DownLoadableLinkObj* ChannelLookupInContext(OrNull<JQContext*> context, uint32_t channelOrNone, OrNull<ChanInfo**> info = nullptr);
uint32_t LookupHostChannel(OrNull<RTProtocol*> protocol, OrNull<DownLoadableLinkObj*> linkObj, OrNull<ChanInfo**> info = nullptr);  // 0: none
DataSpace* GetKQDataSpaceOfChannel(OrNull<JQContext*> context, uint32_t channelOrNone, OrNull<ChanInfo**> info = nullptr);

// Gives the object's channel, old or new. Whoever knows the host's number stores it.
[[nodiscard]] MgErr CreateChannel(DownLoadableLinkObj* linkObj, ChanInfo** info);
MgErr CloseChannel(RTConnection* connection, uint32_t channel);
void CloseAllConnChannels(RTConnection* connection);

DownLoadableLinkObj* FindDownloadedLinkObj(const LinkIdentity& identity, KindCode kindOrDefault = 0);
DownLoadableLinkObj* FindDownloadedLinkObjByHostChannel(uint32_t hostChannelOrNone, OrNull<JQContext*> context);

// What the host has sent into the context goes as soon as nobody needs it.
void ReleaseDownloadedObjects(const JQContext* context);

// False: no host is there for it.
bool GetActiveProtocolForLinkObj(OrNull<DownLoadableLinkObj*> linkObj, RTProtocol** protocol, RTConnection** connection);
bool GetActiveProtocolForDS(OrNull<DataSpace*> dataSpace, RTProtocol** protocol, RTConnection** connection);

// Queues the message and waits for its answer, while the main loop's work goes on. 66: no host, or called out of a command.
// 56: the host went away. 57: too many wait. *error gets the answer's error.
[[nodiscard]] MgErr MakeSyncCall(JQContext* context, const MsgInfo& message, RTOpCode awaited, OrNull<MgErr*> error, uint32_t size = 0,
                                 OrNull<void*> result = nullptr, bool resultIsHandle = false);  // result: room for size bytes, or a UHandle
void ReceivedAck(RTConnection* connection);  // hands the answer just received to whoever waits for it
inline constinit bool gInCommandAction = false;

// Until the predicate says *done or gives an error. 64: no protocol; 56: the host went away.
using WaitPredicate = MgErr (*)(void* argument, bool* done);
MgErr RTProtocolWaitUntil(JQContext* context, WaitPredicate predicate, void* argument);
