#include "exec/running/KQNormalCRoutine.h"
#include "context/IKQExecutionState.h"
#include "core/DebugStream.h"
#include "core/threads/Atomic.h"
#include "core/threads/ThMutex.h"
#include "exec/ClumpCode.h"
#include "exec/calls/ResetList.h"
#include "exec/calls/SubKQCalls.h"
#include "exec/calls/SubrCalls.h"
#include "exec/dataspace/CProcs.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/DCOCopy.h"
#include "exec/panel/StatusLock.h"
#include "exec/running/ExecEvents.h"
#include "exec/running/UnitRun.h"
#include "exec/systems/ESysImports.h"
#include "exec/systems/ESystem.h"
#include "exec/systems/ExecObserver.h"
#include "exec/systems/ExecQ.h"

uint8_t gUseFactoredCallForGo;

void* KQNormalCRoutine(DSHeader* header, QElement* clump)
{
    if (!clump) {
        DBG_REPORT(kDAbort, "qe should not be NULL");
        return nullptr;
    }
    return UnitRun(header, clump).Do(clump->dataSpace == header ? RunStage(clump->stage) : kStageOfAnother);
}

void* UnitRun::Refuse(const char* report) const
{
    DBG_REPORT(kDWarn, report);
    return nullptr;
}

void* UnitRun::Do(RunStage stage)
{
    switch (stage) {
    case kStageStart: return Start();
    case kStageOfAnother: return Refuse("NormalKQRunProc kcProcCallStage!!");
    case kStageCalleeDone: return CalleeDone();
    case kStageRunning: return Refuse("NormalKQRunProc kcProcRunningStage");
    case kStageInCode: return Refuse("NormalKQRunProc kcProcReturnStage");
    case kStageReleaseAndFinish: return ReleaseAndFinish();
    case kStageFinish: return Finish();
    case kStageCallerDone: return CallerDone();
    case kStageEnterCaller: return EnterCaller();
    case kStageEndOfCall: return EndOfCall();
    case kStageCheckPanel: return CheckPanel();
    case kStageTakeInputs: return TakeInputs();
    case kStagePanelNotice: return PanelNotice(true);
    case kStageAfterPanel: return AfterPanel();
    case kStageStopNotice: return StopNotice();
    case kStageAfterStop: return Status(kRunAfterStop);
    case kStageShowOutputs: return ShowOutputs();
    case kStageEndOfCallee: return EndOfCallee();
    case kStageAfterFinish: return Status(kRunIsOver);
    case kStageFailed: return Status(kRunIsReset);
    case kStageBeforeNode: return BeforeNode();
    case kStageAfterPause: return Leave();
    case kStageErrorStop: return ErrorStop();
    case kStageTakeInputsOnly: return TakeInputsOnly();
    case kStageAfterProbe: return AfterProbe();
    case kStageAfterBreak: return Resume();
    case kStageProbeCall: return ProbeCall();
    case kStageProbeDone: return ProbeDone();
    case kStageEnterCode: return EnterCode();
    case kStageTellOfEnd: return TellOfEnd();
    default: DBG_REPORT(kDWarnInternal, "KQNormalCRoutine: Unknown stage"); return nullptr;
    }
}

// -- A unit that runs by itself, without a caller

void* UnitRun::Start()
{
    MgErr err = kNoErr;
    {
        const ThMutexHolder holder(m_header->entry.rights);
        if (m_clump->isBeingStopped) {
            m_clump->stage = kStageFinish;
        } else if (IsGo()) {
            err = CopyInTopLevelData();
        } else if (m_clump == &m_header->invariantElement) {
            m_header->invariantRunning = 1;
        }
    }
    if (m_clump->stage == kStageFinish)
        return Finish();
    TellObservers(&IExecutionObserver::TraceGo, m_clump, m_header);
    if (!err)
        return EnterCode();
    NormalKQErrorStopProc(m_header, 0, err, m_header->unit);
    return Finish();
}

static MgErr TakeTransferValue(DSHeader* header, const FPDCOInfoTableEntry* element)
{
    FPDCOStatus* const status = DSFPStatus(header, element);
    const StatusLock holder(status);
    const MgErr err = CopyDCOValue(header, element, DSData(header, element->transferOffset), DSData(header, OperateOffset(element)));
    status->changedOnPanel = 0;
    return err;
}

static bool IsBoundElsewhere(const FPDCOInfoTableEntry* element)
{
    return element->flags & kFPDCOBound && (element->flags & kFPDCOBoundSlot) != element->connNum;
}

template <class Visit> static void ForEachOfList(DSHeader* header, int32_t count, int32_t list, Visit visit)
{
    const uint32_t* const indices = DSDatum<uint32_t>(header, list);
    for (int32_t i = 0; i < count; i++)
        if (FPDCOInfoTableEntry* const element = DSFPElement(header, indices[i] & ~kConditionalElement))
            visit(element);
}

MgErr UnitRun::CopyInTopLevelData()
{
    const DSInit* const init = DSInitBlock(m_header);
    MgErr err = kNoErr;
    ForEachOfList(m_header, init->countE, init->listE, [&](FPDCOInfoTableEntry* element) {
        if (const MgErr copyErr = TakeTransferValue(m_header, element); !err)
            err = copyErr;
        PointSlotAtOperateValue(m_header, element);
    });
    ForEachOfList(m_header, init->countD, init->listD, [&](FPDCOInfoTableEntry* element) {
        if (!IsBoundElsewhere(element))
            PointSlotAtOperateValue(m_header, element);
    });
    ForEachOfList(m_header, init->countC, init->listC, [&](FPDCOInfoTableEntry* element) { DSFPStatus(m_header, element)->takenOver = 0; });
    return err;
}

void* EnterEntryOf(DSHeader* header, EContext* runner)
{
    return EnterClumpCode(reinterpret_cast<void*>(header->procs[kProcEntry]), header, reinterpret_cast<int32_t*>(&runner->slice),
                          runner->running, 0);
}

void* UnitRun::EnterCode()
{
    if (gUseFactoredCallForGo)
        return EnterAcquired();
    EContext* const runner = m_clump->runner;
    m_clump->waitingRunner = runner;
    m_clump->state = kQEBusy;
    m_clump->stage = kStageFinish;
    return EnterEntryOf(m_header, runner);
}

// Takes the data space as a caller would, and gives it back at the end of the run.
void* UnitRun::EnterAcquired()
{
    EContext* const runner = m_clump->runner;
    m_clump->stage = kStageEnterCode;
    using Acquire = DSHeader*(DSHeader*, QElement*, int32_t);
    DSHeader* const taken = CodeProcAs<Acquire>(m_header->procs[kProcAcquireReentrant])(m_header, m_clump, 0);
    switch (intptr_t(taken)) {
    case kCallerWaits: return nullptr;
    case kCalleeBusy: return m_clump->resumePoint;
    case kCallerMayNot:
    case kInputsCopied: m_clump->stage = kStageFinish; return Finish();
    }
    if (taken != m_header)
        DBG_REPORT(kDWarn, "why change in DS for go?");
    m_header->runContext = runner;
    m_clump->state = kQEBusy;
    m_clump->stage = kStageReleaseAndFinish;
    m_header->callPanelFlags = m_header->callSuspends = 0;
    m_header->callerRecord = 0;
    m_header->panelUpdateLatch = 1;
    m_header->go = 1;
    m_clump->waitingRunner = runner;
    runner->running = &taken->entry.callee;
    m_header->entry.system = runner->system;
    TellObservers(&IExecutionObserver::SubKQEntrance, runner, m_clump, &m_header->entry.callee, 0);
    return EnterEntryOf(m_header, runner);
}

void* UnitRun::ReleaseAndFinish()
{
    const bool isOwn = IsGo() || m_clump == &m_header->invariantElement;
    if (!gUseFactoredCallForGo || !isOwn)
        return Finish();
    using Release = int32_t(DSHeader*, QElement*);
    m_clump->stage = kStageFinish;  // for the thread that resumes the clump, which may be another one
    return CodeProcAs<Release>(m_header->procs[kProcReleaseReentrant])(m_header, m_clump) ? nullptr : Finish();
}

void* UnitRun::Finish()
{
    TellObservers(&IExecutionObserver::TraceFinish, m_clump, m_header);
    if (IsGo())
        return TellOfEnd();
    const ThMutexHolder holder(m_header->entry.rights);
    m_clump->state = kQEIdle;
    if (m_clump == &m_header->invariantElement)  // tells those who need its results
        m_clump->stage = m_clump->isBeingStopped ? kStageFailed : kStageFinish;
    m_clump->isBeingStopped = 0;
    __atomic_store_n(&m_header->invariantRunning, uint8_t(0), __ATOMIC_RELEASE);
    return nullptr;
}

// Posts the end of the run. Without that event the run would never be over, so if there is no memory the clump tries
// again.
void* UnitRun::TellOfEnd()
{
    if (!PostKQDoneRunning(m_header->owner)) {
        m_clump->stage = kStageTellOfEnd;
        EnQRunQ(m_clump);
    }
    return nullptr;
}

bool PostKQDoneRunning(DataSpace* dataSpace)
{
    TellObservers<QElement*>(&IExecutionObserver::SuspendExecution, &dataSpace->Header()->goElement);
    // Level 0 lets any event loop handle the event: the thread that waits for the end may do so inside a call that
    // began after the event was posted.
    return !Component<IJQMain>::Get().PostUserEvent(kKQDoneEvent, {uint32_t(reinterpret_cast<uintptr_t>(dataSpace))}, 0);
}

bool TopLevelRunsUnstepped(const DSHeader* header) { return header->paramTable && header->paramTable->flags & kCallRunsUnstepped; }

void KQPanelWaitEventProc(DSHeader* header)
{
    IKQExecutionState* const state = DSExecutionState(header);
    if (!ClearFPEventWaits(header))
        return state->SetKQResuming();
    state->SetKQSuspended();
    AtomicIncrement(&header->callCounter);
    {
        const ThMutexHolder holder(header->entry.rights);
        header->entry.callee.isBeingStopped = 0;
    }
    if (HasToSuspend(header))
        return;
    state->SetKQResuming();
    state->Resume();
}
