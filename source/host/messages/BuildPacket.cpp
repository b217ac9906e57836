#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "host/connection/RTEmbConnection.h"
#include "host/messages/PacketBuilder.h"
#include "net/PacketBlocks.h"
#include <algorithm>

// Messages that have only a header: the common words, then some of the message's own.
namespace {
struct PlainKind {
    RTOpCode opCode;
    uint8_t words;  // one bit for each of the message's words
};
}  // namespace

static constexpr PlainKind kPlainKinds[] = {
    {kOpDisconnect, 0}, {kOpDownLoadJQLibAck, 0}, {kOpPingAck, 0}, {kOpDisconnectAck, 0}, {kOpDoResetCommandAck, 0},
    {kOpUserUpdateDCODisplayAck, 0}, {kOpAttachJQLibAck, 0}, {kOpAddHiliteKQ, 0}, {kOpQuitAck, 0}, {kOpUpdateCloneMapAck, 0},
    {kOpCloseAppAck, 0}, {kOpReleaseAppResAck, 0}, {kOpCleanedUpTestSet, 0}, {kOpDownLoadedJQSBAck, 0}, {kOpSyncAck, 0},
    {kOpSetInstrStateAck, 0}, {kOpEnQRunQAck, 0}, {kOpResetKQAck, 0}, {kOpSetAfterProbesStateAck, 0}, {kOpSetOrClearKQFlagsEJQ, 0}, {kOpSetkqSuspendFlagAck, 0},
    {kOpSetKQFlagsAck, 0}, {kOpDoResetAck, 0}, {kOpPingFromEJQ, 0}, {kOpInstrCloseRequest, 0}, {kOpTransferFileAck, 0},
    {kOpRunSmartProbeAck, 0}, {kOpDownloadManifestAck, 0}, {kOpSetOrClearKQFlags, 0b11}, {kOpUQSynchronize, 0b1}, {kOpExecOpenFP, 0b1111},
    {kOpExecCloseFP, 0b1111}, {kOpInitDisposeProtectedStripChartRec, 0b111}, {kOpUpdateFPObserverStatus, 0b11},
    {kOpInvalAfterProbesButton, 0b10},
};

static const PlainKind* FindPlainKind(RTOpCode opCode)
{
    const auto found = std::ranges::find(kPlainKinds, opCode, &PlainKind::opCode);
    return found == std::end(kPlainKinds) ? nullptr : found;
}

static const PacketKind* FindPacketKind(RTOpCode opCode)
{
    for (const auto kinds : {PacketsAboutUnits(), PacketsAboutPanels(), PacketsOfProbes(), PacketsForTheUser(), PacketsOfRemoteObjects(), PacketsAboutDownloads()}) {
        const auto found = std::ranges::find(kinds, opCode, &PacketKind::opCode);
        if (found != kinds.end())
            return &*found;
    }
    return nullptr;
}

static void Build(PacketBuilder& packet)
{
    const MsgInfo& message = packet.Message();
    if (message.opCode == kNoOp)
        return packet.Drop();
    if (const PlainKind* const kind = FindPlainKind(message.opCode)) {
        for (int i = 0; i < 4; i++)
            if (kind->words >> i & 1)
                packet.Header().args[i] = message.args[i];
        return;
    }
    const PacketKind* const kind = FindPacketKind(message.opCode);
    if (!kind) {
        DBG_REPORT(kDAbort, "RTEbmConnection::BuildPacket: unhandled opCode " << message.opCode);
        OrThrow(kArgErr);
    }
    kind->build(packet);
}

MgErr RTEmbConnection::BuildPacket(MsgInfo* message, UHandle packet, uint32_t* size)
{
    if (const MgErr err = SetPacketSize(packet, PacketBuilder::kHeaderSize, size))
        return err;
    const MgErr err = CodeOf([&]() -> MgErr {
        PacketBuilder builder(this, message, packet);
        const MgErr failure = CodeOf([&] { Build(builder); });
        if (failure && !message->answers)
            return failure;
        if (failure) {  // the peer that has asked would wait for ever
            builder.SetTailLength(0);
            builder.Header().error = failure;
        }
        *size = builder.Size();
        return kNoErr;
    });
    NoteProtocolActivity();
    message->ReleaseData();
    if (err)
        *size = 0;
    return err;
}
