// A message to the development host that waits to be sent, or is being built.
#pragma once
#include "components/Forward.h"
#include "core/memory/CountedPtr.h"
#include "host/messages/OpCodes.h"
#include "objects/remote/RTransaction.h"
#include "units/graph/DownLoadableLinkObj.h"

class RTConnection;
class RTProtocol;

struct MsgInfo {
    MsgInfo() = default;
    MsgInfo(const MsgInfo&);  // copies the data and shares the rest; std::bad_alloc
    MsgInfo& operator=(const MsgInfo&) = delete;
    ~MsgInfo() { ReleaseData(); }

    void SetData(OrNull<UHandle> handle, bool owned);  // owned: ends with the message
    void ReleaseData();
    // Some kinds name a block (DSNewPtr) by a word. RTProtocolQueueMessage takes it in every case; who has no use for it any
    // more calls this.
    void DisposeBlock() const;

    JQContext* context = nullptr;
    bool valid = false;
    uint32_t sequence = 0;
    RTOpCode opCode = kNoOp;
    DownLoadableWatcher linkObj;
    uint32_t targetChannel = 0;
    uint32_t hostChannel = 0;
    uint32_t answers = 0;  // the number of the host's message that this one answers
    MgErr error = kNoErr;
    uint32_t created = 0;  // in milliseconds
    uint32_t dataWord = 0;
    UHandle data = nullptr;
    bool ownsData = false;

    CountedPtr<fq::jq::remoteobject::RTransaction> transaction;
    CountedPtr<fq::jq::remoteobject::AsyncMethod> method;
    uint32_t methodTarget = 0;  // the server reference of the object that the method is for
    std::vector<CountedPtr<fq::jq::remoteobject::RTransaction>> transactions;

    // What the message's kind says: words, Pascal and C strings.
    union {
        uint32_t args[132] = {};
        uint8_t bytes[528];
    };
};

// Gives the message its kind, object and number. Without protocol, the context's; without connection, the protocol's.
void RTMsgInfoInit(OrNull<JQContext*> context, MsgInfo* message, RTOpCode opCode, OrNull<DownLoadableLinkObj*> linkObj,
                   OrNull<RTProtocol*> protocol = nullptr, OrNull<RTConnection*> connection = nullptr);  // a context or a protocol is needed
// About the unit that runs in a data space.
void RTMsgInfoInitForDS(OrNull<JQContext*> context, MsgInfo* message, RTOpCode opCode, OrNull<DataSpace*> dataSpace,
                        OrNull<RTProtocol*> protocol = nullptr, OrNull<RTConnection*> connection = nullptr);  // a context or a protocol is needed
// kind 52: a C string, 53: a Pascal string, 48: a handle of handles. kArgErr, kMemErr.
[[nodiscard]] MgErr MsgInfoSetStringData(MsgInfo* message, TextPointerKind kind, OrNull<const void*> text, OrNull<ConstPStr> name, uint32_t word1,
                                         uint32_t word2);  // a null text: only as an LStrHandle
