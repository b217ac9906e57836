// The names for I/O controls of this target, as the development host offers them to its user.
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "host/commands/HostCommand.h"
#include "host/messages/PacketBuilder.h"
#include "instruments/TagExchange.h"
#include "net/NCAddr.h"
#include <cstring>

namespace {

// The lists remember by it who has which.
struct PeerName {
    explicit PeerName(const RTConnection& connection) : port(connection.Peer().port) { (void)NCAddrToStr(&connection.Peer(), text, true); }
    uint8_t text[256] = {};
    int32_t port;
};

}  // namespace

static std::string TagListReply(const RTConnection& connection, const CompatibilityTagInfo& info)
{
    int32_t isNew = 0;
    uint8_t word[sizeof(uint32_t)];
    const PeerName peer(connection);
    const TagList* const list = GetRemoteTagList(info, peer.text, peer.port, &isNew);
    WriteBE32(word, uint32_t(isNew));
    return std::string(word, word + sizeof word) + FlattenCompatibilityTagInfo(info) + FlattenTagList(list);
}

void UpdateRemoteTagList(HostCommand& command)
{
    CompatibilityTagInfo info;
    if (!UnflattenCompatibilityTagInfo(command.Data().data(), uint32_t(command.Data().size()), &info))
        return command.AcknowledgeBare(kOpUpdateRemoteTagListAck, kCorruptErr);
    const std::string reply = TagListReply(command.Connection(), info);
    MsgInfo answer;
    RTMsgInfoInit(command.Context(), &answer, kOpUpdateRemoteTagListAck, nullptr, command.Protocol(), &command.Connection());
    answer.answers = command.Header().sequence;
    UHandle data = nullptr;
    OrThrow(DSCopyBlockToHandle(&data, reply.data(), reply.size()));
    answer.SetData(data, true);
    (void)RTProtocolQueueMessage(command.Protocol(), answer, &command.Connection());  // a host that can't be told has gone
}

void BuildTagList(PacketBuilder& packet)
{
    const UHandle data = packet.Message().data;
    const uint32_t size = data ? DSGetHandleSize(data) : 0;
    if (size)
        std::memcpy(packet.MakeTail(size), *data, size);
}

// The next host from there knows nothing of them.
void ForgetTagListsOf(const RTConnection& connection)
{
    const PeerName peer(connection);
    MarkTagListsForUpdate(peer.text, peer.port);
}
