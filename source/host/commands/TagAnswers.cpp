// Sends the names for I/O controls of this target, which the development host offers to its user.
#include "core/memory/MemoryManager.h"
#include "host/commands/HostCommand.h"
#include "host/messages/PacketBuilder.h"
#include "instruments/TagExchange.h"
#include <cstring>

void UpdateRemoteTagList(HostCommand& command)
{
    CompatibilityTagInfo info;
    if (!UnflattenCompatibilityTagInfo(command.Data().data(), uint32_t(command.Data().size()), &info))
        return command.AcknowledgeBare(kCorruptErr);
    command.AcknowledgeBare(kNoErr, TagListReply(command.Connection().Peer(), info));
}

void BuildTagList(PacketBuilder& packet)
{
    const UHandle data = packet.Message().data;
    const uint32_t size = data ? DSGetHandleSize(data) : 0;
    if (size)
        std::memcpy(packet.MakeTail(size), *data, size);
}
