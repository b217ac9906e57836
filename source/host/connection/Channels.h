// Channels: the numbers by which host and engine refer to objects in their messages. Each side has its own number for each object.
#pragma once
#include "host/connection/RTProtocol.h"
#include "linker/graph/KindNames.h"
#include "units/graph/DownLoadableLinkObj.h"

struct ChanInfo {
    uint32_t cookie;           // the engine's number
    uint32_t connectionCookie;
    uint32_t hostChannel;      // the host's number; 0 until the host has sent it
    DownLoadableWatcher linkObj;
    ChanInfo* next;  // next channel of the same protocol
};

// Marks units that a host has sent to watch a wire. They are deleted when the host disconnects, even if the wire was deleted before.
constexpr uint64_t kSentAsProbe = 1 << 18;

DownLoadableLinkObj* LinkObjOfDataSpace(OrNull<DataSpace*> dataSpace);  // returns the unit that runs in it, or null

// Finds the object of a channel. Returns null if there is no such channel. *info, if wanted, gets the channel's record or null.
DownLoadableLinkObj* LookupChannel(OrNull<RTProtocol*> protocol, uint32_t channelOrNone, OrNull<ChanInfo**> info = nullptr);
DownLoadableLinkObj* ChannelLookupInContext(OrNull<JQContext*> context, uint32_t channelOrNone, OrNull<ChanInfo**> info = nullptr);
uint32_t LookupHostChannel(OrNull<RTProtocol*> protocol, OrNull<DownLoadableLinkObj*> linkObj, OrNull<ChanInfo**> info = nullptr);  // 0: none
DataSpace* GetKQDataSpaceOfChannel(OrNull<JQContext*> context, uint32_t channelOrNone, OrNull<ChanInfo**> info = nullptr);

// Gives the object's channel, and makes it if necessary. Callers that know the host's number must store it in *info.
[[nodiscard]] MgErr CreateChannel(DownLoadableLinkObj* linkObj, ChanInfo** info);
MgErr CloseChannel(RTConnection* connection, uint32_t channel);
void CloseAllConnChannels(RTConnection* connection);

DownLoadableLinkObj* FindDownloadedLinkObj(const LinkIdentity& identity, KindCode kindOrDefault = 0);
DownLoadableLinkObj* FindDownloadedLinkObjByHostChannel(uint32_t hostChannelOrNone, OrNull<JQContext*> context);

// Deletes the objects that the host has sent into the context, each as soon as it is no longer used.
void ReleaseDownloadedObjects(const JQContext* context);

// Find the protocol and connection for an object or data space. Return false if no host is connected to it.
bool GetActiveProtocolForLinkObj(OrNull<DownLoadableLinkObj*> linkObj, RTProtocol** protocol, RTConnection** connection);
bool GetActiveProtocolForDS(OrNull<DataSpace*> dataSpace, RTProtocol** protocol, RTConnection** connection);

// Queues the message and waits for its answer; the main loop's work continues meanwhile. Returns kConnClosedErr (66) if there is no
// host, or if it is called while a command is carried out; kNetTimeoutErr (56) if the host disconnects; and kConnBusyErr (57) if too
// many calls are waiting. *error gets the error in the answer.
// `result` has room for `size` bytes or, with resultIsHandle, is a UHandle.
[[nodiscard]] MgErr MakeSyncCall(JQContext* context, const MsgInfo& message, RTOpCode awaited, OrNull<MgErr*> error, uint32_t size = 0,
                                 OrNull<void*> result = nullptr, bool resultIsHandle = false);
void ReceivedAck(RTConnection* connection);  // passes the answer just received to the caller that waits for it
inline constinit bool gInCommandAction = false;

using WaitPredicate = MgErr (*)(void* argument, bool* done);
// Waits until the predicate sets *done or returns an error. Returns kNotConnectedErr (64) if there is no protocol, and kNetTimeoutErr
// (56) if the host has disconnected.
MgErr RTProtocolWaitUntil(JQContext* context, WaitPredicate predicate, void* argument);
