// Changes of units on their way to their mirrors at a client.
#include "panels/messages/FPPacketBuilder.h"
#include "panels/updates/RemoteChanges.h"

static void BuildTransaction(FPPacketBuilder& packet)
{
    packet.WriteData([&](BinDataWriter& writer) { WriteChange(writer, *OrThrow(packet.Message().transaction.Get()), &packet.Connection().GetRChannel()); });
}

static void BuildMethod(FPPacketBuilder& packet)
{
    const FPMsgInfo& message = packet.Message();
    FPServerConnection& connection = packet.Connection();
    packet.WriteData([&](BinDataWriter& writer) {
        WriteChange(writer, message.methodTarget, *OrThrow(message.method.Get()), connection.GetJQContext(), &connection.GetRChannel());
    });
}

std::span<const FPPacketKind> PacketsOfChanges()
{
    static constexpr FPPacketKind kKinds[] = {{kFPTransactionCommit, BuildTransaction}, {kFPAsyncMethodCall, BuildMethod}};
    return kKinds;
}
