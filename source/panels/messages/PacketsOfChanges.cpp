// Packets with changes of units, for the copies that a client has of them.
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
