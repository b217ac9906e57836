// Sends the names for I/O controls of this target, which the development host offers to its user.
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "host/commands/HostCommand.h"
#include "host/messages/PacketBuilder.h"
#include "instruments/TagExchange.h"
#include <cstring>

void UpdateRemoteTagList(HostCommand& command)
{
    const auto connection = std::static_pointer_cast<RTConnection>(command.Connection().shared_from_this());
    const RTAnswer later = command.AnswerLater();
    const auto send = [connection, opCode = later.opCode, answers = later.answers](MgErr err, const std::string& list) {
        AnswerHost(*connection, {.opCode = opCode, .answers = answers, .error = err, .data = list});
    };
    if (const MgErr err = CodeOf([&] { AnswerTagRequest(connection->Peer(), command.Data(), send); }))
        command.AcknowledgeBare(err);
}

void BuildTagList(PacketBuilder& packet)
{
    const UHandle data = packet.Message().data;
    const uint32_t size = data ? DSGetHandleSize(data) : 0;
    if (size)
        std::memcpy(packet.MakeTail(size), *data, size);
}
