#include "host/commands/HostCommand.h"
#include "core/DebugStream.h"
#include "exec/dataspace/DataSpace.h"
#include "net/PacketBlocks.h"
#include "units/Gexon.h"
#include "units/graph/KQLinkObj.h"

HostCommand::HostCommand(RTEmbConnection* connection, const HostCommandKind& kind)
    : m_connection(*connection), m_kind(kind), m_header(connection->Header()), m_object(LookupChannel(connection->Protocol(), m_header.targetChannel))
{
}

static std::span<const uint8_t> Counted(std::span<const uint8_t> data)
{
    std::span<const uint8_t> block;
    (void)TakeBlock(&data, &block);
    return block;
}

std::span<const uint8_t> HostCommand::Counted() const { return ::Counted(Data()); }
std::span<const uint8_t> HostCommand::CountedText() const { return ::Counted(Counted()); }

Gexon* HostCommand::Unit() const
{
    LinkObj* const object = Object();
    return object && object->InheritsFrom(kAnyKQLinkObjType) ? GetKQFromLinkObj(object) : nullptr;
}

DataSpace* HostCommand::Space() const
{
    Gexon* const unit = Unit();
    return unit ? unit->m_execution.DataBlock() : nullptr;
}

MgErr HostCommand::NameChannel(DownLoadableLinkObj* object, const char* who) const
{
    ChanInfo* channel = nullptr;
    if (CreateChannel(object, &channel) || !channel)
        return kNoCodeLoadedErr;
    if (!channel->hostChannel)
        channel->hostChannel = m_header.hostChannel;
    if (channel->hostChannel == m_header.hostChannel)
        return kNoErr;
    DBG_REPORT(kDWarn, who << ": chanInfoP->remoteChannelID != remoteChannelID");
    return kNoCodeLoadedErr;
}

void HostCommand::Answer(OrNull<DownLoadableLinkObj*> object, uint32_t hostChannelOrNone, MgErr err, uint32_t dataWord, std::string_view data)
{
    RTAnswer answer = AnswerLater();
    answer.hostChannel = hostChannelOrNone;
    answer.object.Watch(object);
    answer.error = err;
    answer.dataWord = dataWord;
    answer.data = data;
    AnswerHost(m_connection, answer);
}

RTAnswer HostCommand::AnswerLater()
{
    m_isAnswered = true;
    return {.opCode = m_kind.answer, .answers = m_header.sequence, .hostChannel = m_header.hostChannel};
}
