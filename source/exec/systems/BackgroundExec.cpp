#include "exec/systems/BackgroundExec.h"
#include "config/HardWaitBehavior.h"
#include "core/MGAppInterface.h"
#include "core/Temporarily.h"
#include "core/signals/Occurrence.h"
#include "core/times/Clock.h"
#include "exec/calls/Callers.h"
#include "exec/calls/ResetList.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/systems/ESysImports.h"
#include "exec/systems/ESystem.h"
#include "exec/systems/ExecObserver.h"
#include "exec/systems/ExecThreadLoop.h"

static Shared<int32_t> gExecSlice = 2;
static Shared<int32_t> gInExec;

void SetExecSlice(bool important) { gExecSlice = important ? 1 : 2; }
int32_t GetExecSlice() { return gExecSlice; }

int32_t SetInExec(bool inExec) { return gInExec.Exchange(inExec); }

int32_t IsInExec()
{
    const EContext* runner = GetCurrentECTX();
    return runner && (!runner->OnUISystem() || gInExec);
}

int32_t IsUIExecSystemThread()
{
    const EContext* runner = GetCurrentECTX();
    return runner && runner->OnUISystem();
}

static bool HasWork(const EContext* runner)
{
    const QElement* running = runner->running;
    return (running && running != runner->nested) || runner->system->queue.count || QEFinished(runner->synchronous);
}

static int32_t WorkLeft(EContext* runner)
{
    return HasWork(runner) ? kWakeAtOnce : Component<IJQMain>::Get().UIThreadExecutionStatus(runner);
}

static void RunOnce(EContext* runner)
{
    const int32_t previous = SetInExec(1);
    ExecThreadLoop(runner, false);
    SetInExec(previous);
}

// Returns the first for which the test holds: the clump's data space, or one of its callers. Null if there is none.
template <class Test> static const DSHeader* FindAmongCallers(OrNull<const QElement*> clump, Test test)
{
    const DSHeader* header = clump ? clump->dataSpace : nullptr;
    while (header && !test(*header))
        header = GetCallerDS(header, nullptr);
    return header;
}

template <class Test> const DSHeader* SetAside::Find(Test testHeader)
{
    const DSHeader* found = FindAmongCallers(GetCurrentQElement(), testHeader);
    for (const SetAside* each = s_latest; each && !found; each = each->m_outer)
        found = FindAmongCallers(each->m_clump, testHeader);
    return found;
}

bool SetAside::IsAnyOf(const DataSpace* dataSpace)
{
    return Find([=](const DSHeader& header) { return header.owner == dataSpace; });
}
bool SetAside::IsAnyIn(const JQContext* application)
{
    return Find([=](const DSHeader& header) { return ExecUnits().GetKQContext(header.unit) == application; });
}
const DataSpace* SetAside::FindOf(const Gexon* unit)
{
    const DSHeader* const found = Find([=](const DSHeader& header) { return header.unit && (header.unit == unit || ExecUnits().RealKQ(header.unit) == unit); });
    return found ? found->owner : nullptr;
}

// Runs clumps while the main loop is inside a clump's call. That clump is left out: its code hasn't returned.
static void RunAroundNested(EContext* runner)
{
    QElement* nested = runner->nested;
    const Temporarily subroutine(&runner->subroutineCaller, nullptr);
    const SetAside setAside(nested);
    if (nested && runner->running == nested) {
        TellObservers<EContext*, QElement*>(&IExecutionObserver::SuspendExecution, runner, nested);
        runner->running = nullptr;
    }
    RunOnce(runner);
    if (nested && !runner->running) {
        TellObservers<EContext*, QElement*>(&IExecutionObserver::ResumeExecution, runner, nested);
        runner->running = nested;
    }
}

// Returns whether the main loop has no work. Whatever queues a clump or lets something occur later calls the main
// loop.
static bool HasNothingToDo(const EContext* runner)
{
    const PrEQ* const system = runner->system;
    return system->isUIAway && !system->queue.top && !runner->running && !runner->ready && !runner->synchronous &&
           !OccurrencesPending(runner->occurrenceGroup) && !IsResetInProgress();
}

// Returns null if this thread isn't the one that runs these clumps, or is already running one.
static EContext* RunOwn(bool important)
{
    EContext* const runner = GetCurrentECTX();
    if (!runner || !runner->OnUISystem())
        return nullptr;
    if (gInExec) {
        (void)ProcessResetDataSpaces();  // the main thread may have called what is being stopped
        return nullptr;
    }
    SetExecSlice(important);
    if (!HasNothingToDo(runner))
        RunAroundNested(runner);
    return runner;
}

void RunOwnUnits(Bool32 important) { (void)RunOwn(important); }

int32_t WBackground(Bool32 important)
{
    ProcessOccurrences(GetOccurrenceManagerMainThreadGroupIndex());
    if (gMGApp)
        gMGApp->DoAppsPendingWork();
    EContext* const runner = RunOwn(important);
    return runner ? WorkLeft(runner) : 0;
}

// Runs clumps in an event inside of a call: the start-up thread has called a unit, or one of its clumps has called
// outside code.
static void RunInsideOfCall(EContext* runner)
{
    {
        // The state of the outer call is put aside. A unit that ends here would otherwise end the outer run, too.
        const Temporarily call(&runner->synchronous, nullptr), subroutine(&runner->subroutineCaller, nullptr), nested(&runner->nested, nullptr);
        const Temporarily filter(&runner->filter, 0);
        const int32_t alive = runner->alive.Exchange(1);
        QElement* const calling = runner->running.Exchange(nullptr);
        const SetAside setAside(calling);
        if (calling)
            TellObservers<EContext*, QElement*>(&IExecutionObserver::SuspendExecution, runner, calling);
        RunOnce(runner);
        if (calling)
            TellObservers<EContext*, QElement*>(&IExecutionObserver::ResumeExecution, runner, calling);
        runner->running = calling;
        runner->alive = alive;
    }
    ThEventSignal(runner->event);  // the outer run is no longer in the list of waiting threads, so it is woken to look again
}

void RunOwnInsideOfWait()
{
    EContext* const runner = GetCurrentECTX();
    if (!runner || !runner->OnUISystem())
        return;
    const Temporarily awaited(&runner->isAwaited, true);
    const uint32_t begin = MilliSecs();
    do  // while a thread waits, each turn is as short as possible
        gInExec ? RunInsideOfCall(runner) : RunAroundNested(runner);
    while (runner->system->queue.count && MilliSecs() == begin);
}

int32_t BackgroundExecImportant() { return IsUIExecSystemThread() ? WorkLeft(GetCurrentECTX()) : 0; }

static bool WaitsByItself(OrNull<const EContext*> runner)
{
    if (!runner)
        return true;
    return (runner->threadLevel == kThCritical && GetHardWaitTimeCritical()) || (runner->threadLevel == kThVeryHigh && GetHardWaitVeryHigh());
}

static ClockTime SleepUntilStopped(ClockTime until, ClockTime now)
{
    constexpr int32_t kStep = 50;
    for (; MillisecCmp(until, now) > kStep; now = ThSleepUntil(now + kStep, now))
        if (IsCurrentClumpStopped())
            return until;
    return ThSleepUntil(until, now);
}

int32_t RealWait(OrNull<const EContext*> runner, ClockTime until, ClockTime now, Bool32 spin)
{
    if (!WaitsByItself(runner))
        return 0;
    // A stopped clump's last steps take their time. The scheduler waits for the last moment: there the run can end without a clump that never ends.
    constexpr ClockTime kLastMoment = 2;
    const bool isStopped = runner && IsCurrentClumpStopped();
    if (isStopped)
        until -= kLastMoment;
    {
        // Other clumps may be in the queue while all threads of the system are occupied. If there can't be more threads, a loop doesn't try again at
        // each step: under the emulator each attempt costs memory.
        const ReplacedThread replaced(runner && runner->system->lacksThreads ? nullptr : GetCurrentECTX());
        now = runner && !isStopped ? SleepUntilStopped(until, now) : ThSleepUntil(until, now);
    }
    while (spin && MillisecCmp(until, now) > 0)
        now = MilliSecs();
    return !isStopped;
}
