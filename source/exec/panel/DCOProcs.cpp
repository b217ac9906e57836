// The standard procedures that move the values of panel elements between the unit, its panel and their defaults.
#include "core/DebugStream.h"
#include "exec/dataspace/CProcs.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/panel/DCOCopy.h"
#include "exec/panel/DCOTransfer.h"
#include "exec/panel/OwnValues.h"
#include "exec/panel/PanelData.h"
#include "exec/running/RunStage.h"
#include "exec/systems/ExecObserver.h"

// The slot holds a pointer, so this returns the address that the code uses at the moment, which
// need not be the element's own data area. An offset of 0 or less means that the element has no
// slot and gives null.
static void* ValueInSlot(DSHeader* header, const FPDCOInfoTableEntry* element)
{
    return element->valueSlot > 0 ? *DSDatum<void*>(header, element->valueSlot) : nullptr;
}

static void PointSlotAt(DSHeader* header, const FPDCOInfoTableEntry* element, void* value)
{
    if (element->valueSlot > 0)
        *DSDatum<void*>(header, element->valueSlot) = value;
}

// Calls the code that the compiler made for the element, to run before or after its value is moved.
static MgErr CallHook(DSHeader* header, int32_t offset, void* value)
{
    // The offset counts from codeBase and is only usable with code for this processor. Without
    // such code the hook counts as successful, and callers go on with the value as it is.
    return HasCallableCode(header) ? reinterpret_cast<MgErr (*)(DSHeader*, void*)>(header->codeBase + offset)(header, value) : kNoErr;
}

static bool IsConnectedInput(const FPDCOInfoTableEntry* element) { return element->connNum >= 0 && !element->isConstant; }

// -- Defaults

MgErr NormalKQLoadProc(DSHeader* header)
{
    (void)NormalKQSetAllDfltsProc(header, 0);  // a unit can be loaded even if an element has no default
    if (!DSFPElements(header) || !ExecUnits().GetIsDSInSync(header->unit))
        return kNoErr;
    // kTransferPanel fetches a value only while the element's hasTransferData is set. This must
    // come after the defaults are set, so that a default stored as transfer data reaches the
    // panel's copy here.
    for (int32_t i = 0; i < header->fpElementCount; i++)
        if (void* const value = ExecUnits().GetOperateDataPtr(header->unit, i))
            (void)ReadDCOTransferData(header, i, value, kTransferPanel, nullptr, nullptr);  // on an error the element keeps its default
    return kNoErr;
}

// An error doesn't end the loop, so the other elements still get their defaults, but only the
// first error is returned: results of 0, 5 and 7 give 5.
MgErr NormalKQSetAllDfltsProc(DSHeader* header, Bool32 toDefault)
{
    MgErr first = kNoErr;
    if (!DSFPElements(header) || !ExecUnits().GetIsDSInSync(header->unit))
        return first;
    for (int32_t i = 0; i < header->fpElementCount; i++) {
        const MgErr err = CodeDCODfltMsg(header->owner, i, toDefault);
        first = first ? first : err;
        // Storing a value with kTransferAlways sets changedOnPanel. It is cleared here so that the
        // default of a constant doesn't pass for a change that the code has yet to take over.
        if (DSFPElement(header, i)->isConstant)
            DSFPStatus(header, DSFPElement(header, i))->changedOnPanel = 0;
    }
    return first;
}

// Writes the value that OwnValues finds while that object still exists. The inner block ends its
// life before the fallback runs.
static MgErr ShowDefault(DSHeader* header, int32_t index)
{
    {
        const OwnValues own(header);
        if (void* const value = own.Find(DSFPElement(header, index)))
            return NormalKQDCOCopyToOpProc(header, index, value, kTransferAlways, 0);
    }
    ShowWhatTheCodeHas(header, index);
    return kNoErr;
}

// Works in two directions. With toDefault 0 the default goes to the panel; otherwise the panel's
// current value becomes the default of this unit and its clones.
MgErr NormalKQDCODfltProc(DSHeader* header, int32_t panelElement, Bool32 toDefault)
{
    const FPDCOInfoTableEntry* const element = DSFPElement(header, panelElement);
    if (!element)
        return kArgErr;
    if (!toDefault) {
        if (element->isConstant && IsOwnParent(element) && ExecUnits().IndicatorConstantsEnabled(header->unit))
            return kNoErr;
        return ShowDefault(header, panelElement);
    }
    void* const value = OperateValueOf(header, panelElement).datum;
    if (!value)
        return kArgErr;
    // The panel may not have the newest value yet.
    MgErr err = ReadDCOTransferData(header, panelElement, value, kTransferAlways, nullptr, nullptr);
    // The walk starts at the data space that this one was cloned from, or at its own if it is no
    // clone, and follows nextClone. Clones without the element are skipped. After an error the
    // rest of the chain keeps its old default.
    for (DataSpace* each = header->cloneSource ? header->cloneSource : header->owner; each && !err; each = each->Header()->nextClone)
        if (const FPDCOInfoTableEntry* const same = DSFPElement(each->Header(), panelElement))
            err = OwnValues(each->Header()).SetDefault(same, value);
    return err;
}

// The address of the source decides. For an element that is no indicator, its own data area stands
// for the value that OwnValues finds, and that object must live until the copy is done. Any other
// source is copied as given.
MgErr NormalKQDCOCopyProc(DSHeader* header, const FPDCOInfoTableEntry* element, const uint8_t* source, uint8_t* destination)
{
    if (element->isIndicator || source != DSData(header, element->dataOffset))
        return NormalKQDCOCopyProcCore(header, element, source, destination);
    const OwnValues own(header);
    return NormalKQDCOCopyProcCore(header, element, static_cast<const uint8_t*>(own.Find(element)), destination);
}

// -- To the panel and back

MgErr NormalKQDCOCopyToOpProc(DSHeader* header, int32_t panelElement, void* source, TransferMode mode, Bool32 convert)
{
    const FPDCOInfoTableEntry* const element = DSFPElement(header, panelElement);
    if (!element)
        return kArgErr;
    if (mode > kTransferForced)
        DBG_REPORT(kDWarn, "Data Copy to Operate function called with invalid source.");
    if (!source) {
        DBG_REPORT(kDWarn, "Source should not be null.");
        source = ValueInSlot(header, element);
        if (!source)
            return kArgErr;
    }
    // WriteDCOTransferData drops kTransferCode unless panelUpdateLatch is set, and kTransferForced
    // gets an element that is always shown past that test. kTransferAlways also sets
    // changedOnPanel, so that a later read with kTransferCode fetches the value again.
    if (mode == kTransferCode && element->alwaysShown)
        mode = kTransferForced;
    else if (!element->isConstant && element->fromOperateHook)
        mode = kTransferAlways;
    if (element->toOperateHook && source != DSData(header, element->dataOffset))
        (void)CallHook(header, element->toOperateHook, source);  // the hook only prepares the value
    return WriteDCOTransferData(header, panelElement, source, mode, nullptr, nullptr, convert);
}

// Updates the view through which the code reads an array, after the array's handle has changed.
static void RefreshView(DSHeader* header, const FPDCOInfoTableEntry* element)
{
    if (!IsConnectedInput(element)) {
        DBG_REPORT(kDWarn, "bad subtype fpdco?");
        return;
    }
    FillArrayView(header, element);
    // The view lies directly behind the slot's pointer: with a slot at 64 and pointers of 8 bytes
    // it starts at 72. Afterwards the slot shows the unit's own view, whatever it pointed at
    // before.
    PointSlotAt(header, element, DSData(header, element->valueSlot + int32_t(sizeof(void*))));
}

MgErr NormalKQDCOCopyFrOpProc(DSHeader* header, int32_t panelElement, void* destination, TransferMode mode)
{
    const FPDCOInfoTableEntry* const element = DSFPElement(header, panelElement);
    if (!element)
        return kArgErr;
    // Going on would end in RefreshView, which points the slot at the unit's own view and so loses
    // the caller's array.
    if (element->arrayView && mode == kTransferCode && !DSFPStatus(header, element)->changedOnPanel)
        return kNoErr;  // the view may show an array of the caller
    if (!destination) {
        DBG_REPORT(kDWarn, "Dest should not be null.");
        // The slot may still point at a value elsewhere, so it is first pointed back at the
        // element's operate storage. Otherwise the panel's value would be written there.
        if (IsConnectedInput(element) && (!element->fromOperate || element->arrayView))
            PointSlotAt(header, element, DSData(header, OperateOffset(element)));
        destination = ValueInSlot(header, element);
        if (!destination)
            return kArgErr;
    }
    MgErr err = ReadDCOTransferData(header, panelElement, destination, mode, nullptr, nullptr);
    // The hook and the view serve the code, so reads in the later modes end once the value is
    // copied.
    if (mode > kTransferCode)
        return err;
    // ReadDCOTransferData also returns kNoErr when no value was waiting, so the hook runs in that
    // case too. The view below is refreshed even after an error.
    if (!err && element->fromOperateHook)
        err = CallHook(header, element->fromOperateHook, destination);
    if (element->arrayView)
        RefreshView(header, element);
    return err;
}

// The observers get the data before it is written. They are told of the end before the error is
// returned, so a failed write also closes its access.
MgErr WriteJQGlobal(DSHeader* header, int32_t element, void* data, OrNull<QElement*> clump, OrNull<GlobProfRec*> record)
{
    TellObservers(&IExecutionObserver::StartGlobalAccessWithData, clump, record, header, static_cast<const uint8_t*>(data),
                  DSFPElements(header));
    const MgErr err = CodeDCOCopyToOpMsg(header->owner, element, data);
    TellObservers(&IExecutionObserver::StopGlobalAccess, clump, record);
    return err;
}

// -- Indicators after a run

namespace {

// One pass over the two element lists of the init block. Entries hold an element index, to which
// the kConditionalElement bit may be added. Values changed on the panel are taken over first, and
// CopyOut then leaves those elements alone. StopOn keeps the error that ends the pass in m_err.
class IndicatorPass {
public:
    explicit IndicatorPass(DSHeader* header) : m_header(header), m_init(DSInitBlock(header)) {}
    MgErr Run();

private:
    // At the first error these stop the unit and return false, which ends the pass.
    bool TakePanelChanges(const uint32_t* list, int32_t count);
    bool CopyOut(const uint32_t* list, int32_t count);
    bool StopOn(MgErr err, int32_t index);
    MgErr CopyOutValue(FPDCOInfoTableEntry* element, int32_t index, bool conditional);

    DSHeader* m_header;
    const DSInit* m_init;
    MgErr m_err = kNoErr;
};

MgErr IndicatorPass::Run()
{
    const uint32_t* const listC = DSDatum<uint32_t>(m_header, m_init->listC);
    const uint32_t* const listD = DSDatum<uint32_t>(m_header, m_init->listD);
    if (m_header->hookFlags & kHookCopyOutPending) {
        // Cleared before the work, so a pass that fails here doesn't repeat this step next time.
        DSSetHook(m_header, kHookCopyOutPending, false);
        if (!TakePanelChanges(listC, m_init->countC))
            return m_err;
    }
    for (int32_t i = 0; i < m_init->copyOutCountD; i++)
        if (!(listD[i] & kConditionalElement))
            DBG_REPORT(kDWarn, "why non conditional indicator in this list!!");
    // Elements of listD are only checked for panel changes; the values copied out are those of
    // listC. The result of CopyOut can be dropped because StopOn has already stored any error in
    // m_err.
    if (TakePanelChanges(listD, m_init->copyOutCountD))
        CopyOut(listC, m_init->countC);
    return m_err;
}

bool IndicatorPass::StopOn(MgErr err, int32_t index)
{
    m_err = err;
    if (!err)
        return false;
    m_header->entry.callee.stage = kStageFailed;
    // The index is passed negated, so element 3 is reported as -3.
    NormalKQErrorStopProc(m_header, -index, err, m_header->unit);
    return true;
}

bool IndicatorPass::TakePanelChanges(const uint32_t* list, int32_t count)
{
    for (int32_t i = 0; i < count; i++) {
        const int32_t index = list[i] & ~kConditionalElement;
        const FPDCOInfoTableEntry* const element = DSFPElement(m_header, index);
        if (!element || !DSFPStatus(m_header, element)->changedOnPanel)
            continue;
        const MgErr err = CodeDCOCopyFrOpMsg(m_header->owner, index, ValueInSlot(m_header, element), kTransferCode);
        // Set even if taking the value over failed. It makes CopyOut skip the element, which would
        // otherwise replace the panel's value with that of the run.
        DSFPStatus(m_header, element)->takenOver = 1;
        if (StopOn(err, index))
            return false;
    }
    return true;
}

MgErr IndicatorPass::CopyOutValue(FPDCOInfoTableEntry* element, int32_t index, bool conditional)
{
    void* const value = ValueInSlot(m_header, element);
    if (!value)
        return kNoErr;
    void* const own = DSData(m_header, element->dataOffset);
    // The slot can point at the element's own data, and then there is nothing to copy. Otherwise
    // the result goes from there to where the slot points.
    if (const MgErr err = value == own ? kNoErr : CopyDCOValue(m_header, element, own, value))
        return err;
    if (m_header->entry.caller == &m_header->goElement)  // without a caller, only panels that are opened after the run show the value
        return NormalKQDCOCopyToOpProc(m_header, index, value, kTransferForced, 0);
    // With a caller, an unconditional element is shown only if the unit is no subroutine and the
    // latch is set. A conditional one is always passed on, but kTransferCode lets the write be
    // dropped later if the latch is off.
    const bool forPanel = !m_header->isSubroutine && m_header->panelUpdateLatch;
    return conditional || forPanel ? NormalKQDCOCopyToOpProc(m_header, index, value, kTransferCode, 0) : kNoErr;
}

bool IndicatorPass::CopyOut(const uint32_t* list, int32_t count)
{
    for (int32_t i = 0; i < count; i++) {
        const int32_t index = list[i] & ~kConditionalElement;
        FPDCOInfoTableEntry* const element = DSFPElement(m_header, index);
        if (!element || DSFPStatus(m_header, element)->takenOver)
            continue;
        if (StopOn(CopyOutValue(element, index, list[i] & kConditionalElement), index))
            return false;
    }
    return true;
}

}  // namespace

MgErr NormalKQCopyOutIndicators(DSHeader* header) { return IndicatorPass(header).Run(); }
