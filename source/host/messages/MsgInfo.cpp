#include "host/messages/MsgInfo.h"
#include "core/memory/MemoryManager.h"
#include "core/times/Clock.h"
#include "exec/dataspace/DSHeader.h"
#include "host/connection/Channels.h"
#include "text/strings/PString.h"
#include "units/Gexon.h"
#include "units/graph/KQLinkObj.h"
#include <cstring>
#include <new>

static_assert(sizeof(MsgInfo::args) == sizeof(MsgInfo::bytes));

MsgInfo::MsgInfo(const MsgInfo& other)
    : context(other.context), valid(other.valid), sequence(other.sequence), opCode(other.opCode), linkObj(other.linkObj),
      targetChannel(other.targetChannel), hostChannel(other.hostChannel), answers(other.answers), error(other.error), created(other.created),
      dataWord(other.dataWord), transaction(other.transaction), method(other.method), methodTarget(other.methodTarget),
      transactions(other.transactions)
{
    memcpy(bytes, other.bytes, sizeof bytes);
    if (other.data && DSCopyHandle(&data, other.data))
        throw std::bad_alloc();
    ownsData = data;
}

void MsgInfo::SetData(OrNull<UHandle> handle, bool owned)
{
    ReleaseData();
    data = handle;
    ownsData = owned;
}

void MsgInfo::ReleaseData()
{
    if (ownsData)
        DSDisposeHandle(data);
    data = nullptr;
    ownsData = false;
}

void MsgInfo::DisposeBlock() const
{
    const int32_t word = opCode == kOpDoDDOAttrCall ? 1 : opCode == kOpWSQStatusUpdate ? 2 : opCode == kOpFPDSStatusUpdate ? 3 : 0;
    if (word && args[word])
        DSDisposePtr(reinterpret_cast<void*>(args[word]));
}

void RTMsgInfoInit(OrNull<JQContext*> context, MsgInfo* message, RTOpCode opCode, OrNull<DownLoadableLinkObj*> linkObj, OrNull<RTProtocol*> protocol,
                   OrNull<RTConnection*> connection)
{
    if (!protocol && !(protocol = context ? context->GetRTProtocol() : nullptr))
        return;
    message->~MsgInfo();
    new (message) MsgInfo;
    message->sequence = NextRTSequence(protocol, connection);
    message->opCode = opCode;
    message->created = MilliSecs();
    message->context = context;
    message->valid = true;
    if (linkObj) {
        message->linkObj.Watch(linkObj);
        message->targetChannel = linkObj->GetEjqChannel();
        message->hostChannel = LookupHostChannel(protocol, linkObj);
    }
}

void RTMsgInfoInitForDS(OrNull<JQContext*> context, MsgInfo* message, RTOpCode opCode, OrNull<DataSpace*> dataSpace, OrNull<RTProtocol*> protocol,
                        OrNull<RTConnection*> connection)
{
    RTMsgInfoInit(context, message, opCode, LinkObjOfDataSpace(dataSpace), protocol, connection);
}

static LStrHandle NewLongString(const char* text, size_t size)
{
    auto const string = reinterpret_cast<LStrHandle>(DSNewHandle(uint32_t(kLStrHeader + size)));
    if (string) {
        (*string)->cnt = int32_t(size);
        memcpy((*string)->str, text, size);
    }
    return string;
}

static MgErr CopyText(int32_t kind, OrNull<const void*> text, UHandle* copy)
{
    enum { kHandle = 48, kCString = 52, kPString = 53 };
    *copy = nullptr;
    if (kind != kHandle && kind != kCString && kind != kPString)
        return kArgErr;
    if (kind == kHandle)
        return text && *static_cast<UHandle>(const_cast<void*>(text)) ? DSCopyHandle(copy, text) : kNoErr;
    if (!text)
        return kArgErr;
    auto const chars = static_cast<const char*>(text);
    *copy = reinterpret_cast<UHandle>(kind == kCString ? NewLongString(chars, strlen(chars)) : NewLongString(chars + 1, uint8_t(*chars)));
    return *copy ? kNoErr : kMemErr;
}

MgErr MsgInfoSetStringData(MsgInfo* message, int32_t kind, OrNull<const void*> text, OrNull<ConstPStr> name, uint32_t word1, uint32_t word2)
{
    UHandle copy;
    if (MgErr err = CopyText(kind, text, &copy))
        return err;
    message->SetData(copy, true);
    message->args[0] = 48;
    if (name)
        memcpy(message->bytes + 4, name, name[0] + 1);
    else
        message->bytes[4] = 0;
    message->args[130] = word1;
    message->args[131] = word2;
    return kNoErr;
}
