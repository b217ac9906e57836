/*
 * Runs a subroutine on its caller's own thread, and handles the steps around a unit's run.
 * Entering takes the data space by its busy flag and records the caller in it; leaving undoes
 * both. Nested calls share the context's subroutineCaller, which holds the outermost caller: its
 * stop flag makes nested acquires refuse, and its state tells whether it ends when its own call
 * returns. A caller that finds the unit busy gives up the thread and asks again. The last
 * functions apply the call's options before a run, and let the main thread shrink data after it.
 */
#include "exec/calls/SubrCalls.h"
#include "components/PostWork.h"
#include "context/IKQExecutionState.h"
#include "core/DebugStream.h"
#include "core/threads/Atomic.h"
#include "core/threads/ThMutex.h"
#include "exec/calls/Turns.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IDebuggee.h"
#include "exec/panel/DCOCopy.h"
#include "exec/systems/ESysImports.h"

// -- In

static bool IsStopped(const EContext* runner, const QElement* caller)
{
    return (runner->subroutineCaller ? runner->subroutineCaller : caller)->isBeingStopped;
}

// Programs' code does the same itself when no observer follows the clumps, and calls SubrKQEntrance and SubrKQExit for
// the other cases. It relies on these offsets.
static_assert(offsetof(EContext, slice) == 24 && offsetof(EContext, system) == 24 - 20 && offsetof(EContext, subroutineCaller) == 24 - 4);

static DSHeader* EnterSubroutine(DSHeader* header, QElement* caller)
{
    header->running = 1;
    // Only the outermost call sets this. If A calls B and B calls C, it stays A until B returns to
    // A.
    if (!caller->runner->subroutineCaller)
        caller->runner->subroutineCaller = caller;
    header->entry.caller = caller;
    return EnterAcquired(header, caller);
}

static AcquireResult CopyInputs(DSHeader* header, QElement* caller)
{
    const MgErr err = CopyConnectorDCOs(header, CallOf(caller));
    if (!err) {
        EndWait(caller);
        return kInputsCopied;
    }
    // After a failed copy, an outermost caller ends only when its own call returns. If A calls B
    // and B can't pass its inputs to C, A is marked, B goes on, and LeaveSubroutine suspends A
    // when B returns. Without an outermost caller, the caller is suspended at once.
    QElement* const outermost = caller->runner->subroutineCaller;
    if (outermost)
        outermost->state = kQEEndsWithCall;
    else
        caller->state = kQESuspended;
    if (!IsCompileBad(caller->dataSpace))
        CodeErrorStopMsg(caller->dataSpace->owner, 0, err, header->unit);
    return outermost ? kCallerMayNot : kCallerWaits;
}

// Takes the data space if it is free. A thread that only works on the values (see OwnValues) also makes it busy, but
// holds its lock meanwhile: so this waits for the lock and tries again, instead of sleeping or refusing the call.
static bool TryTake(DSHeader* header)
{
    if (!AtomicExchangeSet(header->entry.busy))
        return true;
    const ThMutexHolder noVisitor(header->entry.rights);
    return !AtomicExchangeSet(header->entry.busy);
}

static DSHeader* TakeSubroutine(DSHeader* header, QElement* caller, bool copyInputs)
{
    if (TryTake(header))
        return EnterSubroutine(header, caller);
    if (copyInputs && CallOf(caller))
        return Answer(CopyInputs(header, caller));
    caller->waitedDataSpace = header;
    caller->state = kQESubroutineBusy;
    return Answer(kCalleeBusy);
}

DSHeader* ReentrantSubroutineKQAcquireDSStaticProc(DSHeader* header, QElement* caller, Bool32)
{
    if (IsStopped(BeginTurn(caller), caller))
        return Refuse(caller);
    (void)TryTake(header);  // no other caller uses this data space
    return EnterSubroutine(header, caller);
}

DSHeader* SerialSubroutineKQAcquireDSStaticProc(DSHeader* header, QElement* caller, Bool32 copyInputs)
{
    return IsStopped(BeginTurn(caller), caller) ? Refuse(caller) : TakeSubroutine(header, caller, copyInputs);
}

SubrEntrance SubrKQEntrance(QElement* caller, KQEntryRec* entry)
{
    DSHeader* const header = HeaderOf(entry);
    EContext* const runner = BeginTurn(caller);
    KQParamTable* const call = CallOf(caller);
    // The address of a real header matches none of the small result codes, so an entered call
    // falls out of the switch.
    switch (reinterpret_cast<uintptr_t>(TakeSubroutine(header, caller, call && call->flags & kCallCopiesWhenBusy))) {
    case kCallerWaits: return kSubrWaits;
    case kCalleeBusy: caller->savedResumePoint = caller->resumePoint; return kSubrWaits;
    case kCallerMayNot:
    case kInputsCopied: return kSubrInputsCopied;
    }
    if (call && !call->unit && !call->observerWord)
        call->unit = header->unit;  // not earlier: a caller that is stopped while it waits finds here whether the unit has run
    header->callerRecord = call != nullptr;
    GoOnWithCallee(entry, runner);
    return kSubrEntered;
}

static void* AskSubroutineAgain(QElement* caller)
{
    DSHeader* const header = caller->waitedDataSpace;
    // Restored before the next try, because SubrKQEntrance saves resumePoint again if the unit is
    // still busy. Otherwise it would save the address of this function, and the caller's real
    // place would be lost.
    caller->resumePoint = caller->savedResumePoint;
    if (caller->isBeingStopped) {  // the subroutine may be busy for as long as its present caller runs
        (void)Refuse(caller);
        return caller->resumePoint;
    }
    if (SubrKQEntrance(caller, &header->entry) == kSubrEntered)
        return header->entryAddress;
    return caller->state == kQESubroutineBusy ? reinterpret_cast<void*>(AskSubroutineAgain) : caller->resumePoint;
}

DSHeader* EnterSubroutineAsUnit(DSHeader* header, QElement* caller)
{
    if (SubrKQEntrance(caller, &header->entry) == kSubrEntered)
        return header;
    if (caller->state == kQESubroutineBusy)
        caller->resumePoint = reinterpret_cast<void*>(AskSubroutineAgain);
    // A caller that was suspended because its inputs couldn't be copied must not be queued, or it
    // would run on.
    if (caller->state != kQESuspended)
        EnqESystemRunQ(caller->runner->system, caller);
    return nullptr;
}

void KQEnt() {}

// -- Out

// Returns false if the caller was stopped while the subroutine ran.
static bool LeaveSubroutine(DSHeader* header, QElement* caller)
{
    EContext* const runner = header->entry.callee.runner;
    TellProfilers(runner, &IExecutionObserver::KQExit, runner, caller, &header->entry, header);
    const bool goesOn = caller->state != kQEEndsWithCall;
    if (goesOn) {
        TellObservers(&IExecutionObserver::SyncronizeState, IExecutionObserver::kAfterExit, runner, caller);
        TellObservers<EContext*, QElement*>(&IExecutionObserver::ResumeExecution, runner, caller);
    } else {
        caller->state = kQESuspended;
    }
    runner->running = caller;
    __atomic_store_n(&header->running, 0, __ATOMIC_RELEASE);  // not earlier: programs' code may be looking whether the caller has ended
    header->entry.callee.runner = nullptr;
    header->entry.caller = nullptr;
    if (runner->subroutineCaller == caller)
        runner->subroutineCaller = nullptr;
    // Cleared last: from here on another caller can take the data space and set the same fields,
    // which the lines above would then wipe out.
    AtomicExchangeClear(header->entry.busy);
    return goesOn;
}

QElement* SubrKQExit(KQEntryRec* entry)
{
    // Read first, since LeaveSubroutine clears it.
    QElement* const caller = entry->caller;
    if (!LeaveSubroutine(HeaderOf(entry), caller))
        return nullptr;
    caller->runner->hasCalled = true;
    return caller;
}

int32_t SubroutineKQReleaseDSStaticProc(DSHeader* header, QElement* caller) { return !LeaveSubroutine(header, caller); }

// -- Around the run

static void TakeOptions(DSHeader* header, uint32_t options)
{
    constexpr uint32_t kUpdatesPanel = kCallShowsPanel | kCallSuspends | kCallPausesAtStart;
    const bool isPlain = !options && !header->needsDebugCheck;
    header->panelUpdateLatch = !isPlain && (header->wantsNewValues || options & kUpdatesPanel);
    // Cleared before the early return, so that a plain call doesn't inherit the flags of the call
    // before it.
    header->callPanelFlags = header->callSuspends = 0;
    if (isPlain)
        return;
    const bool isShown = options & kCallShowsPanel || header->panelFlags & kPanelIsShown;  // otherwise the unit has no panel to close
    // The header's own kPanelOpens counts only if the panel is shown, while kCallOpensPanel counts
    // by itself. With kCallShowsPanel alone and no flags in the header, the result is just
    // kPanelIsShown.
    header->callPanelFlags = uint8_t((isShown ? kPanelIsShown | (header->panelFlags & kPanelOpens) : 0) | (options & kCallOpensPanel ? kPanelOpens : 0) |
                                     (options & kCallLogs ? kPanelIsLogged : 0) | (header->panelFlags & kPanelIsLogged));
    header->callSuspends = uint8_t(header->suspendOnCall | (options & kCallSuspends ? 1 : 0));
    if (header->callSuspends)
        header->callPanelFlags |= kPanelIsShown | kPanelOpens;
    if (header->callPanelFlags & kPanelIsShown || header->callSuspends)
        header->panelUpdateLatch = 1;
    Component<IDebuggee>::Get().SubKQStartUpStage(header);
}

// Reads the call's flags anew instead of callSuspends, so a change during the call counts. Without
// a caller or a call record the answer is yes.
bool HasToSuspend(const DSHeader* header)
{
    const QElement* const caller = header->entry.caller;
    const KQParamTable* const call = caller ? CallOf(caller) : nullptr;
    return header->suspendOnCall || !call || call->flags & kCallSuspends;
}

int32_t ApplyCallerOptions(DSHeader* header)
{
    const QElement* const caller = header->entry.caller;
    KQParamTable* const call = caller ? CallOf(caller) : nullptr;
    if (!call || !(call->flags & kCallOptionsHold)) {
        header->panelUpdateLatch = 1;
        header->callPanelFlags = header->callSuspends = 0;
    } else {
        // Has to come before TakeOptions, which treats a call as plain only if this field is zero:
        // 2 becomes 0, but 3 becomes 1 and rules out a plain call.
        header->needsDebugCheck &= ~2;
        // kCallOptionsHold is removed because with it the options would never be zero, and no call
        // could be plain.
        TakeOptions(header, call->flags & ~kCallOptionsHold);
    }
    if (call)
        ChangeWishes(call, kCallOptionsAreNew, false);
    header->gaveMemoryBack = 0;
    if (!(header->panelFlags & kPanelIsCleared) || !header->updateQueue)
        return 0;
    return !Component<IFrontPanelExec>::Get().QueueUpdate(header, 0, 0, kUQClearIndicators);
}

// Runs on the main thread.
static void SubKQFinishService(DSHeader* callee, QElement* waiting)
{
    Component<IEditor>::Get().SubKQFinishFPLoggingService(callee, waiting);
    if (callee->givesMemoryBack || Component<IJQMain>::Get().AnxiousMemoryDeallocation()) {
        const int32_t released = DataSpaceShrinkData(callee->owner, true) + DataSpaceShrinkData(callee->owner, false);
        DBG_REPORT(kDPrintf, "Anxious deallocation recovered " << released << " bytes.");
        callee->gaveMemoryBack = 1;
        // Takes off the lowest bit alone: 1 becomes 0 and is served once, but 3 becomes 2 and asks
        // again after the next run.
        callee->givesMemoryBack &= ~1;
    }
    // Comes last, because the clump may continue on another thread as soon as it is queued.
    EnqESystemRunQ(waiting->runner->system, waiting);
}

static bool HasWorkForMain(const DSHeader* header)
{
    // Bit 1 suffices by itself, bit 2 only together with fpHeapStatus: a value of 2 with a zero
    // status is no reason, but 3 is.
    return header->debugRequest & 1 || (header->debugRequest & 2 && header->fpHeapStatus) || header->givesMemoryBack ||
           Component<IJQMain>::Get().AnxiousMemoryDeallocation();
}

int32_t SubKQFinish(DSHeader* header)
{
    QElement* const clump = &header->entry.callee;
    Component<IDebuggee>::Get().SubKQFinishStage(header);
    DSSetHook(header, kHookSubKQStarted, false);
    if (clump->isBeingStopped || !HasWorkForMain(header))
        return 1;
    // Has to come before posting, since the main thread may queue the clump right after it gets
    // the request. If posting fails, the result is 1, so the clump doesn't wait for a service that
    // won't run.
    TellObservers(&IExecutionObserver::SuspendExecutionAndSync, clump->runner, clump);
    // If there is no memory for the request, the unit keeps the memory that it could have given back.
    return PostWork<SubKQFinishService>({}, header, clump) != kNoErr;
}
