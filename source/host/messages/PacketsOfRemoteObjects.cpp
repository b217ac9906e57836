// Packets with changes of units, for the copies that the development host has of them.
#include "exec/mirror/RemoteKQObj.h"
#include "host/connection/RTRChannel.h"
#include "host/messages/PacketBuilder.h"
#include "panels/updates/RemoteChanges.h"

using namespace fq::jq::remoteobject;

static void NoteValue(PacketBuilder& packet, OrNull<const RemoteObj*> object, const RMethod& method)
{
    int32_t element;
    if (const auto* const unit = object && IsValue(method, &element) ? dynamic_cast<const RemoteKQObj*>(object) : nullptr)
        packet.Connection().toldValues.Add(*unit, element);
}

static void Write(PacketBuilder& packet, BinDataWriter& writer, const RTransaction& transaction)
{
    const RemoteObj* const object = WriteChange(writer, transaction, packet.Protocol().RemoteChannel());
    for (const RMethod* method : transaction.Methods())
        NoteValue(packet, object, *method);
}

static void BuildTransaction(PacketBuilder& packet)
{
    packet.WriteTail([&](BinDataWriter& writer) { Write(packet, writer, *OrThrow(packet.Message().transaction.Get())); });
}

static void BuildTransactions(PacketBuilder& packet)
{
    const auto& transactions = packet.Message().transactions;
    packet.WriteTail([&](BinDataWriter& writer) {
        writer.WriteU32(uint32_t(transactions.size()));
        for (const RTransaction* transaction : transactions)
            Write(packet, writer, *transaction);
    });
}

static void BuildMethod(PacketBuilder& packet)
{
    packet.WriteTail([&](BinDataWriter& writer) {
        const MsgInfo& message = packet.Message();
        const AsyncMethod& method = *OrThrow(message.method.Get());
        NoteValue(packet, WriteChange(writer, message.methodTarget, method, message.context, packet.Protocol().RemoteChannel()), method);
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
