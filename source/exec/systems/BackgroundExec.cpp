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

void SetExecSlice(int32_t important) { gExecSlice = important ? 1 : 2; }
int32_t GetExecSlice() { return gExecSlice; }

int32_t SetInExec(int32_t inExec) { return gInExec.Exchange(inExec); }

int32_t IsInExec()
{
    const EContext* context = GetCurrentECTX();
    return context && (!context->OnUISystem() || gInExec);
}

int32_t IsUIExecSystemThread()
{
    const EContext* context = GetCurrentECTX();
    return context && context->OnUISystem();
}

static bool HasWork(const EContext* context)
{
    const QElement* running = context->running;
    return (running && running != context->nested) || context->system->queue.count || QEFinished(context->synchronous);
}

static int32_t WorkLeft(EContext* context)
{
    return HasWork(context) ? kWakeAtOnce : Component<IJQMain>::Get().UIThreadExecutionStatus(context);
}

static void RunOnce(EContext* context)
{
    const int32_t previous = SetInExec(1);
    ExecThreadLoop(context, 0);
    SetInExec(previous);
}

// Of the clump's callers, too.
template <class Test> static bool IsForAny(const QElement* clump, Test test)
{
    const DSHeader* header = clump ? clump->dataSpace : nullptr;
    while (header && !test(*header))
        header = GetCallerDS(header, nullptr);
    return header;
}

template <class Test> bool SetAside::Any(Test test)
{
    bool found = IsForAny(GetCurrentQElement(), test);
    for (const SetAside* each = s_latest; each && !found; each = each->m_outer)
        found = IsForAny(each->m_clump, test);
    return found;
}

bool SetAside::IsAnyOf(const DataSpace* dataSpace)
{
    return Any([=](const DSHeader& header) { return header.owner == dataSpace; });
}
bool SetAside::IsAnyIn(const JQContext* application)
{
    return Any([=](const DSHeader& header) { return ExecUnits().GetKQContext(header.unit) == application; });
}

// The main loop may be running inside a clump's call. That clump is not for this turn: its code hasn't returned.
static void RunAroundNested(EContext* context)
{
    QElement* nested = context->nested;
    const Temporarily subroutine(&context->subroutineCaller, nullptr);
    const SetAside setAside(nested);
    if (nested && context->running == nested) {
        TellObservers<EContext*, QElement*>(&IExecutionObserver::SuspendExecution, context, nested);
        context->running = nullptr;
    }
    RunOnce(context);
    if (nested && !context->running) {
        TellObservers<EContext*, QElement*>(&IExecutionObserver::ResumeExecution, context, nested);
        context->running = nested;
    }
}

// Whoever queues something later, or lets something occur, calls the main loop.
static bool HasNothingToDo(const EContext* context)
{
    const PrEQ* const system = context->system;
    return system->isUIAway && !system->queue.top && !context->running && !context->ready && !context->synchronous &&
           !OccurrencesPending(context->occurrenceGroup) && !IsResetInProgress();
}

// Null: the thread isn't the one that runs them, or is in the middle of it.
static EContext* RunOwn(int32_t important)
{
    EContext* const context = GetCurrentECTX();
    if (!context || !context->OnUISystem())
        return nullptr;
    if (gInExec) {
        (void)ProcessResetDataSpaces();  // what is stopped may be what the main thread has called
        return nullptr;
    }
    SetExecSlice(important);
    if (!HasNothingToDo(context))
        RunAroundNested(context);
    return context;
}

void RunOwnUnits(int32_t important) { (void)RunOwn(important); }

int32_t WBackground(int32_t important)
{
    ProcessOccurrences(GetOccurrenceManagerMainThreadGroupIndex());
    if (gMGApp)
        gMGApp->DoAppsPendingWork();
    EContext* const context = RunOwn(important);
    return context ? WorkLeft(context) : 0;
}

// In an event inside of a call: of a unit by the start-up thread, or of outside code by one of its own clumps.
static void RunInsideOfCall(EContext* context)
{
    {
        // All that the call has to do with is put aside. Its unit may end here: that ends the run around, and not this one.
        const Temporarily call(&context->synchronous, nullptr), subroutine(&context->subroutineCaller, nullptr), nested(&context->nested, nullptr);
        const Temporarily filter(&context->filter, 0);
        const int32_t alive = context->alive.Exchange(1);
        QElement* const calling = context->running.Exchange(nullptr);
        const SetAside setAside(calling);
        if (calling)
            TellObservers<EContext*, QElement*>(&IExecutionObserver::SuspendExecution, context, calling);
        RunOnce(context);
        if (calling)
            TellObservers<EContext*, QElement*>(&IExecutionObserver::ResumeExecution, context, calling);
        context->running = calling;
        context->alive = alive;
    }
    ThEventSignal(context->event);  // the run around is no longer among those who are woken: it has to look again
}

void RunOwnInsideOfWait()
{
    EContext* const context = GetCurrentECTX();
    if (!context || !context->OnUISystem())
        return;
    const Temporarily awaited(&context->isAwaited, true);
    const uint32_t begin = MilliSecs();
    do  // while somebody waits, each turn is as short as can be
        gInExec ? RunInsideOfCall(context) : RunAroundNested(context);
    while (context->system->queue.count && MilliSecs() == begin);
}

int32_t BackgroundExecImportant() { return IsUIExecSystemThread() ? WorkLeft(GetCurrentECTX()) : 0; }

static bool WaitsByItself(const EContext* context)
{
    if (!context)
        return true;
    return (context->threadLevel == kThCritical && GetHardWaitTimeCritical()) || (context->threadLevel == kThVeryHigh && GetHardWaitVeryHigh());
}

int32_t RealWait(const EContext* context, uint32_t until, uint32_t now, int32_t spin)
{
    if (!WaitsByItself(context))
        return 0;
    now = ThSleepUntil(until, now);
    while (spin && MillisecCmp(until, now) > 0)
        now = MilliSecs();
    return 1;
}
