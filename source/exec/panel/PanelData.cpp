/*
 * Moves values between the transfer data, through which the unit's code exchanges them, and the
 * operate value that the panel shows. A flattened value from a remote panel is unpacked beside the
 * operate value, swapped in, written to the transfer data and then published;
 * RefreshDCOFromOperateData and ShowWhatTheCodeHas go the other way. Functions that need the
 * operate value get it from OperateValueOf and have to expect an empty result. If memory runs out
 * while the panel takes over a value, IsShownLater queues another attempt.
 */
#include "exec/panel/PanelData.h"
#include "components/IEditor.h"
#include "components/IFeedlink.h"
#include "components/IFrontPanelExec.h"
#include "components/IRemotePanel.h"
#include "context/IKQExecutionState.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/memory/MemoryManager.h"
#include "data/space/FlatBuffer.h"
#include "data/space/FlatString.h"
#include "exec/dataspace/DataSpace.h"
#include "context/KQTypes.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/notices/KQNotifications.h"
#include "exec/panel/DCOCopy.h"
#include "exec/panel/DCOTransfer.h"
#include "exec/panel/OwnValues.h"
#include "exec/panel/PanelValueCopy.h"
#include "exec/panel/ShownRefs.h"
#include "exec/panel/StatusLock.h"
#include <algorithm>

// Flat values have no handles that could be shrunk, and an offset of 0 means that the element has
// no separate operate value.
static int32_t ShrinkOperateValue(DSHeader* header, const FPDCOInfoTableEntry* element)
{
    constexpr int32_t kWhole = 0;
    if (element->isFlat || !element->opDataOffset)
        return 0;
    const TDR type = DCOValueType(header, element);
    uint8_t* const value = DSData(header, element->opDataOffset);
    const int32_t released = type.ShrinkData(value, value + type.DataSize(), kWhole);
    if (element->isConstant)
        return 0;
    DSFPStatus(header, element)->changedOnPanel = 1;
    return released;
}

int32_t ShrinkFPDCOData(OrNull<DataSpace*> dataSpace)
{
    DSHeader* const header = dataSpace ? dataSpace->Header() : nullptr;
    if (!header || !header->initialized || IsSubroutineKQ(header))
        return 0;
    int32_t released = 0;
    for (int32_t i = 0; i < header->fpElementCount; i++)
        if (const FPDCOInfoTableEntry* const element = DSFPElement(header, i))
            released += ShrinkOperateValue(header, element);
    // The object lives until the end of this statement, so no thread can start the unit while its
    // data shrink. If the unit is running, only the operate values are shrunk.
    if (const OwnValues own(header); own.AreAtRest())
        released += DataSpaceShrinkData(dataSpace, true);
    return released;
}

// Stores the pointer atomically, because threads that run the unit read it.
static void SetUpdateQueue(DSHeader* header, UpdateQueue* queue) { __atomic_store_n(&header->updateQueue, queue, __ATOMIC_RELEASE); }

MgErr EnsureUpdateQueue(DSHeader* header)
{
    constexpr int32_t kRoom = 16;
    // A queue that exists is kept, so a repeated call is harmless to events waiting in it.
    if (header->updateQueue)
        return kNoErr;
    UpdateQueue* const queue = Component<IFrontPanelExec>::Get().NewUpdateQueue(kRoom);
    if (!queue)
        return kMemErr;
    SetUpdateQueue(header, queue);
    for (DataSpace* each = header->nextClone; each && DSUnitKind(header) == kPxCalleeKQ; each = each->Header()->nextClone)
        SetUpdateQueue(each->Header(), queue);  // all data spaces of a proxy share the queue
    return kNoErr;
}

void ApplyFPDCODisplayValMasks(DataSpace* dataSpace, int32_t element)
{
    DSHeader* const header = dataSpace->Header();
    if (!DSFPElement(header, element))
        return;
    uint32_t set = 0, clear = 0;
    Component<IEditor>::Get().GetFPDCODisplayValMasks(dataSpace, element, &set, &clear);
    DSCheckDataBlock(header);
    if (IKQExecutionState* const state = DSExecutionState(header))
        state->FPDCOOpFlagsSet(element, set, clear);
}

// The result only says whether to notify: with kNeverTold set, the value has been copied all the
// same. Notice flags of 3 give false, 2 gives true. False also means that there was nothing to
// copy or that copying failed.
bool RefreshDCOFromOperateData(DSHeader* header, int32_t index)
{
    constexpr uint8_t kNeverTold = 1;  // a notice flag: the panel is never notified
    const FPDCOInfoTableEntry* const element = DSFPElement(header, index);
    if (!element || !DSFPStatus(header, element)->hasTransferData)
        return false;
    const OperateValue value = OperateValueOf(header, index);
    if (!value)
        return false;
    if (const MgErr err = ReadDCOTransferData(header, index, value.datum, kTransferPanel, nullptr, nullptr)) {
        (void)IsShownLater(header, index, err);
        return false;
    }
    return !(DSFPStatus(header, element)->noticeFlags & kNeverTold);
}

OperateValue OperateValueOf(OrNull<DSHeader*> header, int32_t element)
{
    if (!header || !header->unit || !DSFPElement(header, element) || !ExecUnits().GetIsDSInSync(header->unit))
        return {};
    return {ExecUnits().GetOpDataTDR(header->unit, element), ExecUnits().GetOperateDataPtr(header->unit, element)};
}

MgErr GetFPDCOInfo(DSHeader* header, int32_t index, OrNull<int32_t*> offset, OrNull<TDR*> type, OrNull<bool*> isChartInOut)
{
    // Without a table the call succeeds but leaves the outputs untouched, so callers must
    // initialise them.
    if (!DSFPElements(header))
        return kNoErr;
    const FPDCOInfoTableEntry* const element = DSFPElement(header, index);
    if (!element || element->dcoIdx != index) {
        DBG_REPORT(kDWarn, "Corrupted FPDCOInfoTable");
        return kArgErr;
    }
    // This is the place of the status record, not of the value.
    if (offset)
        *offset = element->statusOffset;
    if (type)
        *type = header->typeMap->GetTME(element->tmi).GetTD();
    // Only ever set to true; the caller must have stored false before.
    if (isChartInOut && element->displayFlags & kFPDCOHasCharts)
        *isChartInOut = true;
    return kNoErr;
}

// Exchanging the bytes moves handles without allocating memory, so it can't fail halfway. The
// caller then owns the former value and has to dispose of it. A session is copied instead, which
// can fail, and *value then stays as it was.
MgErr SwapOperateValue(DSHeader* header, int32_t index, void* value)
{
    const FPDCOInfoTableEntry* const element = DSFPElement(header, index);
    const OperateValue shown = OperateValueOf(header, index);
    if (!element || !shown)
        return kArgErr;
    if (element->copyProcIdx == kSessionCopyProc)
        return CopyDCOValue(header, element, value, shown.datum);  // the panel's session is its own
    uint8_t* const datum = static_cast<uint8_t*>(shown.datum);
    std::swap_ranges(datum, datum + shown.type.DataSize(), static_cast<uint8_t*>(value));
    return kNoErr;
}

// Unflattens into a separate value, so that damaged bytes or a lack of memory leave the operate
// value as it is. Bytes left over count as an error too: if a value takes 8 of 12 bytes, it is
// refused.
static MgErr ReplaceValue(DSHeader* header, int32_t element, const OperateValue& value, const void* bytes, uint32_t length)
{
    const PanelValueCopy received(DSFPElement(header, element), value.type);
    if (!received.GetData())
        return kMemErr;
    MgErr err = kNoErr;
    ShownRefs refs(value);
    const uint32_t read = UnflattenDataFromBuffer(bytes, length, value.type, received.GetData(), DSGetKQContext(header), &err,
                                                  kFlatDataVersion, GetNonSwappingEndianizer(), 0, nullptr, &refs);
    if (err || read != length)
        return err ? err : kFlattenedDataErr;
    return SwapOperateValue(header, element, received.GetData());
}

MgErr UpdateDCOFromOperateBuffer(DSHeader* header, int32_t element, OrNull<const void*> bytes, uint32_t size)
{
    const OperateValue value = OperateValueOf(header, element);
    if (!value)
        return kNoErr;
    return CodeOf([&] {
        if (bytes)
            OrThrow(ReplaceValue(header, element, value, bytes, size));
        // By now the operate value is the new one. If this write fails, nothing is published, and
        // DCOOperateValueChanged makes the panel return to the code's value.
        OrThrow(WriteDCOTransferData(header, element, value.datum, kTransferPanel, nullptr, nullptr, 0));
        Component<IFeedlink>::Get().FeedlinkPublishFPDCOOpValueChange(header->unit, element);
    });
}

// Returns false for kNoErr as well, so callers can pass on the result of a read unchecked. The
// element must exist.
bool IsShownLater(DSHeader* header, int32_t element, MgErr err)
{
    if (err != kMemErr)
        return false;
    FPDCOStatus* const status = DSFPStatus(header, DSFPElement(header, element));
    {
        const StatusLock holder(status);
        // RefreshDCOFromOperateData gives up at once when this flag is clear, so it must be set
        // for the next attempt to read the value.
        status->hasTransferData = 1;
    }
    if (Component<IFrontPanelExec>::Get().QueueUpdate(header, element, 0, kUQNewValue))
        status->updatePending = 1;  // without memory for the event the next value notifies the panel
    return true;
}

void ShowWhatTheCodeHas(DSHeader* header, int32_t element)
{
    const OperateValue value = OperateValueOf(header, element);
    if (!value)
        return;
    // After kMemErr the queued update informs the panel, so it isn't told now of a value it
    // doesn't have yet.
    if (IsShownLater(header, element, ReadDCOTransferData(header, element, value.datum, kTransferAlways, nullptr, nullptr)))
        return;
    Component<IFrontPanelExec>::Get().TellOfExecValue(header->unit, element, 0);
}

void ShowWhatBecameOf(DSHeader* header, int32_t element, std::span<const uint8_t> flatValue)
{
    const OperateValue value = OperateValueOf(header, element);
    if (!value || !value.type.HasEnum())
        return;
    // Uses the same version and byte order as ReplaceValue, so a value that was taken over
    // unchanged yields the same bytes. If an enumeration ends at 2 and the panel sent 7, the value
    // now holds 2 and the bytes differ. If flattening fails, the code's value is shown to be on
    // the safe side.
    const AutoDSHandle<UHandle> taken(FlattenInHandle(nullptr, value.type, value.datum, kFlatDataVersion, GetNonSwappingEndianizer()));
    if (!taken || !std::ranges::equal(std::span(*taken.Get(), DSGetHandleSize(taken)), flatValue))
        ShowWhatTheCodeHas(header, element);
}

// The transfer data are written before anyone is notified, so that the code can already read the
// new value when the notices go out. After an error no notice of a change is sent.
MgErr DCOOperateValueChanged(DSHeader* header, int32_t element, bool updateRemotePanel)
{
    if (const MgErr err = UpdateDCOFromOperateBuffer(header, element, nullptr, 0)) {
        DBG_REPORT(kDWarnInternal, "A value from a panel can't be copied to the unit's code, error " << err);
        ShowWhatTheCodeHas(header, element);
        return err;
    }
    if (updateRemotePanel)
        Component<IRemotePanel>::Get().FPPUpdateFPControl(header->owner, element);
    Notify_DCOOperateValueChanged(header->unit, element, 0);
    Component<IFrontPanelExec>::Get().TellOfOperateValue(header->unit, element);
    return kNoErr;
}
