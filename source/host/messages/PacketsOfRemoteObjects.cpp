// Changes of units on their way to their mirrors on the development host.
#include "core/JQExcept.h"
#include "host/connection/RTRChannel.h"
#include "host/messages/PacketBuilder.h"
#include "net/RemoteChanges.h"
#include "text/streams/BinDataWriter.h"

using namespace fq::jq::remoteobject;

template <class Write> static void BuildFlat(PacketBuilder& packet, Write write)
{
    TailBuf output;
    BinDataWriter writer(&output, GetNonSwappingEndianizer());
    write(writer);
    OrThrow(writer.GetError());
    packet.TakeTail(&output);
}

static void BuildTransaction(PacketBuilder& packet)
{
    BuildFlat(packet, [&](BinDataWriter& writer) { WriteChange(writer, *OrThrow(packet.Message().transaction.Get()), packet.Protocol().RemoteChannel()); });
}

static void BuildTransactions(PacketBuilder& packet)
{
    const auto& transactions = packet.Message().transactions;
    BuildFlat(packet, [&](BinDataWriter& writer) {
        writer.WriteU32(uint32_t(transactions.size()));
        for (const RTransaction* transaction : transactions)
            WriteChange(writer, *transaction, packet.Protocol().RemoteChannel());
    });
}

static void BuildMethod(PacketBuilder& packet)
{
    BuildFlat(packet, [&](BinDataWriter& writer) {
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
