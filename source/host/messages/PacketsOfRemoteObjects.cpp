// Changes of units on their way to their mirrors on the development host.
#include "host/connection/RTRChannel.h"
#include "host/messages/PacketBuilder.h"
#include "net/RemoteChanges.h"

using namespace fq::jq::remoteobject;

static void BuildTransaction(PacketBuilder& packet)
{
    packet.WriteTail([&](BinDataWriter& writer) { WriteChange(writer, *OrThrow(packet.Message().transaction.Get()), packet.Protocol().RemoteChannel()); });
}

static void BuildTransactions(PacketBuilder& packet)
{
    const auto& transactions = packet.Message().transactions;
    packet.WriteTail([&](BinDataWriter& writer) {
        writer.WriteU32(uint32_t(transactions.size()));
        for (const RTransaction* transaction : transactions)
            WriteChange(writer, *transaction, packet.Protocol().RemoteChannel());
    });
}

static void BuildMethod(PacketBuilder& packet)
{
    packet.WriteTail([&](BinDataWriter& writer) {
        const MsgInfo& message = packet.Message();
        WriteChange(writer, message.methodTarget, *OrThrow(message.method.Get()), message.context, packet.Protocol().RemoteChannel());
    });
}

std::span<const PacketKind> PacketsOfRemoteObjects()
{
    static constexpr PacketKind kKinds[] = {
        {kOpRTransaction, BuildTransaction},
        {kOpRTxList, BuildTransactions},
        {kOpRAsyncMethod, BuildMethod},
    };
    return kKinds;
}
