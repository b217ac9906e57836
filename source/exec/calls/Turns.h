// How callers take turns on a data space: the parts that all ways of calling a unit have in common.
// Only for this folder.
//
// The caller is always the clump that the calling thread runs. If it has to wait, or to continue on
// another system, it is queued. From then on another thread may run it, so these functions no
// longer access it.
#pragma once
#include "exec/calls/Callers.h"
#include "exec/calls/SubKQCalls.h"
#include "exec/calls/Turnstile.h"
#include "exec/systems/ESystem.h"
#include "exec/systems/ExecObserver.h"

inline DSHeader* HeaderOf(KQEntryRec* entry)
{
    return reinterpret_cast<DSHeader*>(reinterpret_cast<uint8_t*>(entry) - offsetof(DSHeader, entry));
}

inline KQParamTable* CallOf(const QElement* caller) { return static_cast<KQParamTable*>(caller->paramTable); }
inline void ForgetRequest(QElement* caller)  // cancels the request to pause in the called unit
{
    if (KQParamTable* const call = CallOf(caller))
        ChangeWishes(call, kCallPausesAtStart, false);
}
inline int32_t ObserverWord(const QElement* caller) { return CallOf(caller) ? CallOf(caller)->observerWord : 0; }

// Whether the clump belongs to a unit that was started by itself, not called.
inline bool IsOwnElement(const DSHeader* header, const QElement* clump)
{
    return clump == &header->goElement || clump == &header->invariantElement;
}

template <class... Params, class... Args>
void TellProfilers(const EContext* runner, void (IExecutionObserver::*hook)(Params...), Args... args)
{
    if (runner->profiling) [[unlikely]]
        TellObservers(hook, args...);
}

// Makes the calling thread's context the caller's, and returns it.
inline EContext* BeginTurn(QElement* caller)
{
    EContext* const runner = GetCurrentECTX();
    caller->runner = runner;
    if (caller->state != kQERequeued)
        caller->waitingRunner = runner;
    return runner;
}

enum WaitKind : uint8_t { kCalleeRunsForIt, kRunsItself };  // what happens when the waiting caller's turn comes
enum Turn { kTurnTaken, kTurnQueued, kTurnRefused };        // kTurnRefused: the caller is being reset

// Call only while the caller has the data space. Since nothing else counts then, no atomic
// operation is needed.
inline void CountTurn(DSHeader* header, int32_t delta = 1)
{
    __atomic_store_n(&header->turnCounter, header->turnCounter + delta, __ATOMIC_RELAXED);
}

Turn WaitForTurn(DSHeader* header, QElement* caller, WaitKind kind);
// Returns false if the caller is being stopped; the next caller then has the data space.
bool MayStay(DSHeader* header, QElement* caller);
// Gives the caller the data space, or a place in its queue.
inline Turn TakeTurn(DSHeader* header, QElement* caller, WaitKind kind)
{
    const Turnstile turnstile(header);
    // A unit that starts by itself always takes the lock, so that a reset finds it either outside
    // or inside, never in between.
    if (IsOwnElement(header, caller) || !turnstile.TryEnter(caller)) [[unlikely]]
        return WaitForTurn(header, caller, kind);
    if (turnstile.HasToAsk(caller) && !MayStay(header, caller)) [[unlikely]]
        return kTurnRefused;
    CountTurn(header);
    return kTurnTaken;
}

inline void EndWait(QElement* caller)
{
    if (caller->state == kQERequeued || caller->state == kQESubroutineBusy)
        caller->state = caller->index < kQEFirstClump ? kQEBusy : kQEIdle;
}
// Passes information about the call to the unit's run.
inline void PrepareCallee(DSHeader* header, const QElement* caller)
{
    header->panelUpdateLatch = header->wantsNewValues;
    KQParamTable* const call = CallOf(caller);
    header->callerRecord = call && call->flags;
    if (!call) {
        header->callPanelFlags = header->callSuspends = 0;
        return;
    }
    if (!call->unit)
        call->unit = header->unit;
    if (call->flags > kCallOptionsHold)
        header->needsDebugCheck |= 2;
}
// Lets the calling thread run the unit's clumps.
inline void BindCallee(DSHeader* header, EContext* runner)
{
    header->entry.callee.runner = runner;
    header->entry.system = runner->system;
}
// The last step of each way to take a data space: the caller now runs the unit.
inline DSHeader* EnterAcquired(DSHeader* header, QElement* caller)
{
    EContext* const runner = caller->runner;
    EndWait(caller);
    BindCallee(header, runner);
    TellProfilers(runner, &IExecutionObserver::SubKQEntrance, runner, caller, &header->entry.callee, ObserverWord(caller));
    return header;
}
inline DSHeader* Answer(AcquireResult result) { return reinterpret_cast<DSHeader*>(result); }
inline DSHeader* Refuse(QElement* caller)
{
    ForgetRequest(caller);
    EndWait(caller);
    return Answer(kCallerMayNot);
}

// EndTurn gives the data space to the caller that has waited longest. It returns true if the
// present caller continues on this thread, like GiveBack.
enum TurnEnd { kEndOfTurn, kEndOfCalleesRun };
bool EndTurn(DSHeader* header, QElement* caller, TurnEnd end);

// Whether the data space can be given back without further work: nothing waits for it, is profiled
// or is being stopped, and the caller came from this thread.
inline bool IsPlainEnd(DSHeader* header, const QElement* caller)
{
    const EContext* const runner = caller->waitingRunner;
    return IsOfThisThread(runner) && runner->slice && !runner->profiling && !header->fpHeapStatus && !Turnstile(header).HasOthers() &&
           caller->index >= kQECallee;
}

// Gives the data space back without taking the lock. Returns false if another caller has arrived
// meanwhile; the present caller then still has the data space.
inline bool GiveBackPlainly(DSHeader* header, QElement* caller, TurnEnd end)
{
    EContext* const runner = caller->waitingRunner;
    if (end == kEndOfCalleesRun)
        header->entry.callee.stage = 0;
    header->entry.callee.state = kQEIdle;
    CountTurn(header);
    QElement* const ending = runner->running;
    caller->runner = runner;
    runner->running = caller;  // not later: programs' code may be looking whether the caller has ended
    if (!Turnstile(header).TryLeave(caller)) [[unlikely]] {
        runner->running = ending;
        CountTurn(header, -1);
        return false;
    }
    ForgetRequest(caller);
    return true;
}

// Gives the data space back. Returns true if the caller continues on the calling thread, and false
// if it was queued on the system that it came from.
inline bool GiveBack(DSHeader* header, QElement* caller, TurnEnd end)
{
    return (IsPlainEnd(header, caller) && GiveBackPlainly(header, caller, end)) || EndTurn(header, caller, end);
}

// Makes this thread's scheduler loop continue with the unit's own clump.
inline void GoOnWithCallee(KQEntryRec* entry, EContext* runner)
{
    runner->running = &entry->callee;
    runner->hasCalled = true;
}

// The system on which a unit has to run if it is called from this context. Null if it can run on
// the context's own system.
PrEQ* SystemForCall(const DSHeader* header, const EContext* runner);
inline bool RunsOnSystemOf(const DSHeader* header, const EContext* runner)
{
    return header->prefEClass == -1 ? header->lookupPriority <= runner->threadLevel : int32_t(header->systemIndex) == runner->index;
}
// Moves the caller to the system where the unit has to run. Returns false if it is there already.
bool SwitchESystem(DSHeader* header, QElement* caller);
inline bool SwitchESystemIfNeeded(DSHeader* header, QElement* caller)
{
    return !RunsOnSystemOf(header, caller->runner) && SwitchESystem(header, caller);
}

// Prepares the unit's own clump to run the unit for a caller, and sets the system where it starts.
void StartCalleeOn(DSHeader* header, PrEQ* system);

// Tell panels whether their unit is running.
enum DSRunState : int32_t { kDSIdle = 4, kDSBusy = 8 };
void NotifyDSRunState(const EContext* runner, Gexon* unit, DSRunState what, DSHeader* header);
inline bool ShowsRuns(const DSHeader* header, const QElement* caller)
{
    return header->fpHeapStatus && header->windowOpen && !IsOwnElement(header, caller);
}
inline void ShowBusy(const EContext* runner, DSHeader* header, const QElement* caller)
{
    if (ShowsRuns(header, caller) && !header->runningNotified)
        NotifyDSRunState(runner, header->unit, kDSBusy, header);
}

// For units with a pool, where each call has a clone of its own. Returns null if no clone is
// available; the caller was stopped then.
DSHeader* TakeClone(DSHeader* pooled, QElement* caller);
void GiveBackClone(DSHeader* clone, const QElement* caller);  // does nothing if the clone isn't from a pool
// Moves the parameters that lie in the called data space: the caller knows only the original's. Call once, before the clone runs.
void MoveParams(const DSHeader* pooled, const DSHeader* clone, const QElement* caller);
inline bool HasPoolFor(const DSHeader* header, const QElement* caller) { return header->clonePool && !IsOwnElement(header, caller); }
