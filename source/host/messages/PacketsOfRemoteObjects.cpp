// Changes of units on their way to their mirrors on the development host.
#include "host/connection/RTRChannel.h"
#include "host/messages/PacketBuilder.h"

using namespace fq::jq::remoteobject;

static void WriteTransaction(PacketBuilder& packet, BinDataWriter& writer, const RTransaction& transaction)
{
    RemoteObj* const object = RemoteObj::Find(transaction.ServerRef(), transaction.Domain());
    transaction.Flatten(writer, object, packet.Protocol().RemoteChannel());
}

static void BuildTransaction(PacketBuilder& packet)
{
    packet.WriteTail([&](BinDataWriter& writer) { WriteTransaction(packet, writer, *OrThrow(packet.Message().transaction.Get())); });
}

static void BuildTransactions(PacketBuilder& packet)
{
    const auto& transactions = packet.Message().transactions;
    packet.WriteTail([&](BinDataWriter& writer) {
        writer.WriteU32(uint32_t(transactions.size()));
        for (const RTransaction* transaction : transactions)
            WriteTransaction(packet, writer, *transaction);
    });
}

static void BuildMethod(PacketBuilder& packet)
{
    packet.WriteTail([&](BinDataWriter& writer) {
        const MsgInfo& message = packet.Message();
        RemoteObj* const object = RemoteObj::Find(message.methodTarget, reinterpret_cast<uint32_t>(message.context));
        writer.WriteU32(message.methodTarget);
        OrThrow(message.method.Get())->Serialize(writer, object, packet.Protocol().RemoteChannel());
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
