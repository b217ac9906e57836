// The names for I/O controls of this target, as the development host offers them to its user.
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "host/commands/HostCommand.h"
#include "host/messages/PacketBuilder.h"
#include "instruments/TagExchange.h"
#include <cstring>

void UpdateRemoteTagList(HostCommand& command)
{
    CompatibilityTagInfo info;
    if (!UnflattenCompatibilityTagInfo(command.Data().data(), uint32_t(command.Data().size()), &info))
        return command.AcknowledgeBare(kOpUpdateRemoteTagListAck, kCorruptErr);
    const std::string reply = TagListReply(command.Connection().Peer(), info);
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
