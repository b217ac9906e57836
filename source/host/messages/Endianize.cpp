#include "host/messages/Endianize.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "host/messages/OpCodes.h"
#include <algorithm>
#include <cstddef>

static constexpr int kMaxFields = 12;
static constexpr uint16_t kTail = 100;

// Fields whose bytes are swapped, besides the words that all messages have. Offsets count from the start of the packet.
struct TurnedFields {
    RTOpCode opCode;
    uint8_t size;  // size of each field in bytes
    uint16_t offsets[kMaxFields];  // 0 ends the list
};

static constexpr TurnedFields kFields[] = {
    {kOpDownLoadAck, 8, {kTail, kTail + 8, kTail + 16, kTail + 24}},
    {kOpReportOSMemStatAckEJQ, 8, {kTail, kTail + 8, kTail + 16, kTail + 24}},
    {kOpScheduleUpdateDCODisplay, 4, {36, 40, 44}},
    {kOpAutoProbeVal, 4, {36, 40, 44}},
    {kOpDoDDOAttrCall, 4, {36, 40, 44}},
    {kOpInitDisposeProtectedStripChartRec, 4, {36, 40, 44}},
    {kOpGetAPDataAck, 4, {36, 40, 44}},
    {kOpKQStateInfo, 4, {kTail, kTail + 4, kTail + 8, kTail + 32}},
    {kOpKQStateInfo, 2, {kTail + 14, kTail + 16, kTail + 18, kTail + 20, kTail + 22, kTail + 24, kTail + 26, kTail + 28}},
    {kOpAttachAck, 4, {kTail, kTail + 4, kTail + 8, kTail + 32}},
    {kOpAttachAck, 2, {kTail + 14, kTail + 16, kTail + 18, kTail + 20, kTail + 22, kTail + 24, kTail + 26, kTail + 28}},
    {kOpIncDecReservedCount, 2, {52}},
    {kOpUQSynchronize, 4, {36}},
    {kOpExecOpenFP, 4, {36, 40, 44, 48}},
    {kOpExecCloseFP, 4, {36, 40, 44, 48}},
    {kOpDllRequest, 4, {kTail + 512, kTail + 516}},
    {kOpOneButtonAlert, 4, {kTail, kTail + 520, kTail + 524}},
    {kOpTwoButtonAlert, 4, {kTail, kTail + 516, kTail + 520, kTail + 524}},
    {kOpTestDLLLoadableAck, 4, {}},  // its list is handled by TurnLibraryList
    {kOpFPDSStatusUpdate, 4, {36, 40, 44, 52}},
    {kOpUpdateFPObserverStatus, 4, {36, 40}},
    {kOpInvalAfterProbesButton, 4, {40}},
    {kOpWSQStatusUpdate, 4, {36, 40, 48}},
    {kOpSetKQState, 4, {36, 40}},
    {kOpSetOrClearKQFlags, 4, {36, 40}},
    {kOpClearChartHistory, 4, {36, 40}},
};

// Messages that have only a header, or a header and flattened data.
static constexpr RTOpCode kOnlyFixedWords[] = {
    kOpDisconnect, kOpRTransaction, kOpRAsyncMethod, kOpRTxList, kOpDownLoadJQLibAck, kOpPingAck, kOpDisconnectAck,
    kOpJQLibClosed, kOpDoResetCommandAck, kOpUserUpdateDCODisplayAck, kOpAttachJQLibAck, kOpAddHiliteKQ, kOpQuitAck,
    kOpUpdateCloneMapAck, kOpJQHierInfo, kOpCloseAppAck, kOpReleaseAppResAck, kOpCleanedUpTestSet, kOpInstrumentClosed,
    kOpDownLoadedJQSBAck, kOpSyncAck, kOpSetInstrStateAck, kOpEnQRunQAck, kOpResetKQAck, kOpSetAfterProbesStateAck,
    kOpSetOrClearKQFlagsEJQ, kOpSetkqSuspendFlagAck, kOpSetKQFlagsAck, kOpDoResetAck, kOpRJQRetProfileData, kOpRJQRetHiliteFlags,
    kOpDownLoadRequest, kOpKQHasReferencesAck, kOpPingFromEJQ, kOpInstrCloseRequest, kOpGetCfgInfoAck, kOpGetEmbeddedPathAck,
    kOpGetEJQErrorsAck, kOpTransferFileAck, kOpCloseInstrumentFailed, kOpRequestErrorList, kOpUpdateRemoteTagListAck,
    kOpInsertSubPanelKQ, kOpRunSmartProbeAck, kOpStatechartHilite, kOpStatechartSyncDbg, kOpStatechartAttachDbg,
    kOpStatechartUpProbe, kOpStatechartSyncDbgNoOcc, kOpDownloadManifestAck, kOpRequestLinkObjImage,
};

static void TurnField(std::span<uint8_t> packet, size_t offset, uint8_t size)
{
    if (offset + size <= packet.size())
        std::reverse(packet.data() + offset, packet.data() + offset + size);
}

static void TurnLibraryList(std::span<uint8_t> packet)
{
    if (packet.size() < kTail + sizeof(uint32_t))
        return;
    const size_t count = ReadBE32(packet.data() + kTail);
    const size_t room = packet.size() / sizeof(uint32_t);
    for (size_t i = 0; i <= std::min(count, room); i++)
        TurnField(packet, kTail + i * sizeof(uint32_t), sizeof(uint32_t));
}

void EndianizePacket(std::span<uint8_t> packet)
{
    if (packet.size() < kTail)
        return;
    const auto opCode = RTOpCode(int32_t(ReadBE32(packet.data() + 4)));
    for (const size_t offset : {0, 4, 8, 12, 16, 20, 24, 28, 32, 96})
        TurnField(packet, offset, sizeof(uint32_t));

    bool known = std::ranges::find(kOnlyFixedWords, opCode) != std::end(kOnlyFixedWords);
    for (const TurnedFields& fields : kFields) {
        if (fields.opCode != opCode)
            continue;
        known = true;
        for (const uint16_t offset : fields.offsets)
            if (offset)
                TurnField(packet, offset, fields.size);
    }
    if (opCode == kOpTestDLLLoadableAck)
        TurnLibraryList(packet);
    if (!known)
        DBG_REPORT(kDWarnInternal, "EndianizePacket: unhandled opcode: " << opCode);
}
