// A message to the development host that waits to be sent, or is being written.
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
    MsgInfo(const MsgInfo&);  // copies `data` and shares everything else; throws std::bad_alloc
    MsgInfo& operator=(const MsgInfo&) = delete;
    ~MsgInfo() { ReleaseData(); }

    void SetData(OrNull<UHandle> handle, bool owned);  // owned: the message disposes of the handle
    void ReleaseData();
    // Some messages refer to a block from DSNewPtr in one of their words. RTProtocolQueueMessage takes over the block in every case.
    // Call this function to free it if the message isn't queued.
    void DisposeBlock() const;

    JQContext* context = nullptr;
    bool valid = false;
    uint32_t sequence = 0;
    RTOpCode opCode = kNoOp;
    DownLoadableWatcher linkObj;
    uint32_t targetChannel = 0;
    uint32_t hostChannel = 0;
    uint32_t answers = 0;  // sequence number of the host's message that this one answers
    MgErr error = kNoErr;
    uint32_t created = 0;  // in milliseconds
    uint32_t dataWord = 0;
    UHandle data = nullptr;
    bool ownsData = false;

    CountedPtr<fq::jq::remoteobject::RTransaction> transaction;
    CountedPtr<fq::jq::remoteobject::AsyncMethod> method;
    uint32_t methodTarget = 0;  // the server reference of the object that the method is for
    std::vector<CountedPtr<fq::jq::remoteobject::RTransaction>> transactions;

    // The words and texts that this kind of message contains.
    union {
        uint32_t args[132] = {};
        uint8_t bytes[528];
    };
};

// Sets the message's kind, object and number. One of context and protocol is needed. If protocol is null, the context's is used; if
// connection is null, the protocol's.
void RTMsgInfoInit(OrNull<JQContext*> context, MsgInfo* message, RTOpCode opCode, OrNull<DownLoadableLinkObj*> linkObj,
                   OrNull<RTProtocol*> protocol = nullptr, OrNull<RTConnection*> connection = nullptr);
// Sets the message's kind and number, for the unit that runs in a data space. One of context and protocol is needed.
void RTMsgInfoInitForDS(OrNull<JQContext*> context, MsgInfo* message, RTOpCode opCode, OrNull<DataSpace*> dataSpace,
                        OrNull<RTProtocol*> protocol = nullptr, OrNull<RTConnection*> connection = nullptr);
// Stores a text. Its kind is 52 for a C string, 53 for a Pascal string, or 48 for an LStrHandle, which is the only kind that may be
// null. Returns kArgErr or kMemErr.
[[nodiscard]] MgErr MsgInfoSetStringData(MsgInfo* message, int32_t kind, OrNull<const void*> text, OrNull<ConstPStr> name, uint32_t word1,
                                         uint32_t word2);
