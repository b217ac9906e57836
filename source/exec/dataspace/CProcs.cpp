#include "exec/dataspace/CProcs.h"
#include "components/IEditor.h"
#include "components/IJQMain.h"
#include "components/IProbeRuntime.h"
#include "context/IKQExecutionState.h"
#include "core/DebugStream.h"
#include "core/memory/LettingGo.h"
#include "exec/ClumpCode.h"
#include "exec/calls/ResetList.h"
#include "exec/calls/SubKQCalls.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/panel/DCOCopy.h"
#include "exec/panel/DCOTransfer.h"
#include "exec/panel/OwnValues.h"
#include "exec/panel/StatusLock.h"
#include "exec/running/KQNormalCRoutine.h"
#include "exec/running/RunStage.h"

// -- The table

static int32_t EmptyProc(DSHeader*) { return 0; }

static void InstallCallProcs(CodeProc* procs, SubKQCallClass byStaticCall, SubKQCallClass byReentrantCall)
{
    procs[kProcAcquireStatic] = AsCodeProc(gSubKQCallProcs[byStaticCall].acquire);
    procs[kProcReleaseStatic] = AsCodeProc(gSubKQCallProcs[byStaticCall].release);
    procs[kProcAcquireReentrant] = AsCodeProc(gSubKQCallProcs[byReentrantCall].acquire);
    procs[kProcReleaseReentrant] = AsCodeProc(gSubKQCallProcs[byReentrantCall].release);
}

static void ChooseCallProcs(DSHeader* header)
{
    InstallCallProcs(header->procs, kCallSerial, kCallSerial);
    if (!IsCallableKind(header))
        return;
    const bool reentrant = IsFullReentrantKQ(header), pooled = IsPooledReentrantKQ(header);
    if (IsSubroutineKQ(header)) {
        if (pooled)
            DBG_REPORT(kDWarn, "Subroutine KQs cannot be pooled reentrant!");
        else
            InstallCallProcs(header->procs, kCallSerialSubroutine, reentrant ? kCallReentrantSubroutine : kCallSerialSubroutine);
    } else if (reentrant) {
        InstallCallProcs(header->procs, kCallSerial, kCallReentrant);
    } else if (pooled) {
        InstallCallProcs(header->procs, kCallPooled, kCallPooled);
    }
}

void KQNormalInitCProcsHelper(DSHeader* header)
{
    struct Entry { CodeProcSlot slot; CodeProc proc; };
    static const Entry kAlways[] = {
        {kProcRun, AsCodeProc(KQNormalCRoutine)},
        {kProcRetry, AsCodeProc(NormalKQRetryProc)},
        {kProcResume, AsCodeProc(NormalKQResumeProc)},
        {kProcErrorStop, AsCodeProc(NormalKQErrorStopProc)},
        {kProcDefault, AsCodeProc(NormalKQDCODfltProc)},
        {kProcSetAllDefaults, AsCodeProc(NormalKQSetAllDfltsProc)},
        {kProcCopy, AsCodeProc(NormalKQDCOCopyProc)},
        {kProcCopyToOp, AsCodeProc(NormalKQDCOCopyToOpProc)},
        {kProcCopyFrOp, AsCodeProc(NormalKQDCOCopyFrOpProc)},
        {kProcGo, AsCodeProc(NormalKQGoProc)},
    };
    static const Entry kWhereEmpty[] = {
        {kProcReset, AsCodeProc(NormalKQResetProc)},
        {kProcDispose, AsCodeProc(NormalKQDisposeProc)},
        {kProcInit, AsCodeProc(NormalKQInitProc)},
        {kProcLoad, AsCodeProc(NormalKQLoadProc)},
        {kProcSave, AsCodeProc(EmptyProc)},
        {kProcConstant, AsCodeProc(EmptyProc)},
        {kProcReserveUnreserve, AsCodeProc(NormalKQReserveUnReserveProc)},
    };
    for (const Entry& entry : kAlways)
        header->procs[entry.slot] = entry.proc;
    ChooseCallProcs(header);
    for (const Entry& entry : kWhereEmpty)
        if (!header->procs[entry.slot])
            header->procs[entry.slot] = entry.proc;
}

// -- Running

int32_t NormalKQGoProc(DSHeader* header)
{
    QElement& go = header->goElement;
    header->go = 0;
    if (header->callerWord)
        go.stage = kStageCalleeDone;
    else
        go.stage = Component<IProbeRuntime>::Get().IsSmartProbe(header->unit) ? kStageProbeCall : kStageStart;
    go.resumePoint = reinterpret_cast<void*>(Skidoodle);
    return 0;
}

// Returns the callee element, set to run the unit's code from that offset. Null if the code has no such part.
static QElement* CalleeAt(DSHeader* header, int32_t codeOffset)
{
    if (codeOffset < 0)
        return nullptr;
    header->entry.callee.resumePoint = header->codeBase + codeOffset;
    header->resume = 0;
    return &header->entry.callee;
}

// Returns the place where the code finds the value. An array that the code only reads, through a view, is the
// element's own.
static void* PlaceForCode(DSHeader* header, const FPDCOInfoTableEntry* element)
{
    if (element->arrayView)
        return DSData(header, OperateOffset(element));
    return element->valueSlot > 0 ? *DSDatum<void*>(header, element->valueSlot) : nullptr;
}

static MgErr TakeFromPanel(DSHeader* header, int32_t index)
{
    return CodeDCOCopyFrOpMsg(header->owner, index, PlaceForCode(header, DSFPElement(header, index)), kTransferCode);
}

// Returns whether the code reads the element's value from the panel while the unit is suspended.
static bool FollowsPanel(DSHeader* header, const FPDCOInfoTableEntry* element)
{
    if (!element->isConstant || element->connNum < 0)
        return false;
    if (IsOwnParent(element))
        return true;
    const FPDCOInfoTableEntry* const parent = DSFPElementOfConnector(header, element->flags & kFPDCOBoundSlot);
    return parent && !parent->isConstant && parent->fromOperate;
}

QElement* NormalKQResumeProc(DSHeader* header)
{
    for (int32_t i = 0; i < header->fpElementCount; i++) {
        const FPDCOInfoTableEntry* const element = DSFPElement(header, i);
        if (!element || !FollowsPanel(header, element) || !DSFPStatus(header, element)->changedOnPanel)
            continue;
        (void)TakeFromPanel(header, i);  // on an error the element keeps its old value
        DSFPStatus(header, element)->takenOver = 1;
    }
    return CalleeAt(header, DSInitBlock(header)->resumeCode);
}

// Restores an input to its value at the beginning of the call.
static void RestoreInput(DSHeader* header, int32_t index, const FPDCOInfoTableEntry* element)
{
    if (element->fromOperate) {
        (void)TakeFromPanel(header, index);  // on an error it keeps the value of the failed try
        return;
    }
    {
        const StatusLock holder(DSFPStatus(header, element));  // the panel may be writing the value
        // On an error it keeps the value of the failed try.
        (void)NormalKQDCOCopyProcCore(header, element, DSData(header, element->transferOffset), DSData(header, OperateOffset(element)));
    }
    PointSlotAtOperateValue(header, element);
}

QElement* NormalKQRetryProc(DSHeader* header)
{
    header->callSuspends = 0;
    for (int32_t i = 0; i < header->fpElementCount; i++) {
        const FPDCOInfoTableEntry* const element = DSFPElement(header, i);
        if (element && !element->isConstant && element->connNum >= 0)
            RestoreInput(header, i, element);
    }
    return CalleeAt(header, DSInitBlock(header)->retryCode);
}

DSHeader* NormalKQResetProc(DSHeader* header, OrNull<QElement*> clump)
{
    // A subroutine has no turn to give back: it ends together with its caller.
    return header->initialized && header->isSubroutine ? header : RemQEKQEntry(clump, &header->entry);
}

MgErr PostErrorStop(DSHeader* header, int32_t node, MgErr error, Gexon* unit, OrNull<IKQErrorNotifyModifyString*> modifierGivenAway)
{
    const LettingGo reserve;  // without memory the clump would stand still until the run ends
    const auto word = [](const void* pointer) { return uint32_t(uintptr_t(pointer)); };
    const MgErr err = Component<IJQMain>::Get().PostUserEvent(
        kErrorStopEvent, {word(header->owner), word(unit), uint32_t(node), uint32_t(error), DSCallCounter(header), word(modifierGivenAway)}, 1);
    if (err && modifierGivenAway)
        modifierGivenAway->Delete();
    return err;
}

int32_t NormalKQErrorStopProc(DSHeader* header, int32_t node, MgErr error, Gexon* unit)
{
    const QElement* const caller = __atomic_load_n(&header->entry.caller, __ATOMIC_ACQUIRE);
    if (caller && caller != &header->goElement && caller != &header->invariantElement) {
        CodeErrorStopMsg(caller->dataSpace->owner, node, error, unit);
        return 0;
    }
    return error == kClassNotInMemoryErr ? 0 : PostErrorStop(header, node, error, unit);
}

int32_t NormalKQReserveUnReserveProc(DSHeader* header)
{
    const OwnValues own(header);  // stores new defaults that have waited for the end of the run
    for (int32_t i = 0; i < header->fpElementCount; i++)
        if (const FPDCOInfoTableEntry* const element = DSFPElement(header, i); element && element->isConstant)
            DSFPStatus(header, element)->changedOnPanel = 0;
    return 0;
}
