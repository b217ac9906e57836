// How callers take turns on a data space: what the ways to call a unit have in common. The folder's own.
//
// Whoever asks is the calling thread's running clump. A caller that has to wait, or to go on elsewhere, is queued: from
// then on another thread may run it, and nobody here touches it any more.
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
inline void ForgetRequest(QElement* caller)  // to step into the unit
{
    if (KQParamTable* const call = CallOf(caller))
        ChangeWishes(call, kCallPausesAtStart, false);
}
inline int32_t ObserverWord(const QElement* caller) { return CallOf(caller) ? CallOf(caller)->observerWord : 0; }

// The unit was started by itself, and isn't called.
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

// The calling thread's context, which is the caller's from now on.
inline EContext* BeginTurn(QElement* caller)
{
    EContext* const runner = GetCurrentECTX();
    caller->runner = runner;
    if (caller->state != kQERequeued)
        caller->waitingRunner = runner;
    return runner;
}

enum WaitKind : uint8_t { kCalleeRunsForIt, kRunsItself };  // of a waiting caller, when its turn comes
enum Turn { kTurnTaken, kTurnQueued, kTurnRefused };       // refused: the caller is being reset

// Only who has the data space counts: so it needs no atomic operation.
inline void CountTurn(DSHeader* header, int32_t delta = 1)
{
    __atomic_store_n(&header->turnCounter, header->turnCounter + delta, __ATOMIC_RELAXED);
}

Turn WaitForTurn(DSHeader* header, QElement* caller, WaitKind kind);
bool MayStay(DSHeader* header, QElement* caller);  // false: the caller is being stopped, and the next one has the data space
// The data space for the caller, or a place in its queue.
inline Turn TakeTurn(DSHeader* header, QElement* caller, WaitKind kind)
{
    const Turnstile turnstile(header);
    // A unit that starts by itself takes the lock always: a reset finds it either before this or inside, never between.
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
// What the unit's run has to know of its call.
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
// The unit's clumps belong to the calling thread.
inline void BindCallee(DSHeader* header, EContext* runner)
{
    header->entry.callee.runner = runner;
    header->entry.system = runner->system;
}
// What an acquisition ends with: the caller runs the unit.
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

// Gives the data space to who has waited longest. True: the caller goes on here, as with GiveBack.
enum TurnEnd { kEndOfTurn, kEndOfCalleesRun };
bool EndTurn(DSHeader* header, QElement* caller, TurnEnd end);

// Nobody waits, measures or stops anything, and the caller came from this thread.
inline bool IsPlainEnd(DSHeader* header, const QElement* caller)
{
    const EContext* const runner = caller->waitingRunner;
    return IsOfThisThread(runner) && runner->slice && !runner->profiling && !header->fpHeapStatus && !Turnstile(header).HasOthers() &&
           caller->index >= kQEFirstClump;
}

// Without the lock. False: somebody has come meanwhile, and the caller has the data space again.
inline bool GiveBackPlainly(DSHeader* header, QElement* caller, TurnEnd end)
{
    EContext* const runner = caller->waitingRunner;
    if (end == kEndOfCalleesRun)
        header->entry.callee.stage = 0;
    header->entry.callee.state = kQEIdle;
    CountTurn(header);
    if (!Turnstile(header).TryLeave(caller)) [[unlikely]] {
        CountTurn(header, -1);
        return false;
    }
    ForgetRequest(caller);
    caller->runner = runner;
    runner->running = caller;
    return true;
}

// The caller goes on here, on the calling thread. False: it was queued on the system that it came from.
inline bool GiveBack(DSHeader* header, QElement* caller, TurnEnd end)
{
    return (IsPlainEnd(header, caller) && GiveBackPlainly(header, caller, end)) || EndTurn(header, caller, end);
}

// The loop of this thread goes on with the unit's own clump.
inline void GoOnWithCallee(KQEntryRec* entry, EContext* runner)
{
    runner->running = &entry->callee;
    runner->hasCalled = true;
}

// Where a unit has to run that is called on that thread. Null: there.
PrEQ* SystemForCall(const DSHeader* header, const EContext* runner);
inline bool RunsOnSystemOf(const DSHeader* header, const EContext* runner)
{
    return header->prefEClass == -1 ? header->lookupPriority <= runner->threadLevel : int32_t(header->systemIndex) == runner->index;
}
// Moves the caller there. False: it is where it should be.
bool SwitchESystem(DSHeader* header, QElement* caller);
inline bool SwitchESystemIfNeeded(DSHeader* header, QElement* caller)
{
    return !RunsOnSystemOf(header, caller->runner) && SwitchESystem(header, caller);
}

// The unit's clump is about to run it for a caller: where it starts.
void StartCalleeOn(DSHeader* header, PrEQ* system);

// Panels show whether their unit runs.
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

// Units with a pool: each call has a clone for itself. Null: there is none, and the caller has been stopped.
DSHeader* TakeClone(DSHeader* pooled, QElement* caller);
void GiveBackClone(DSHeader* clone, const QElement* caller);  // of other units: does nothing
inline bool HasPoolFor(const DSHeader* header, const QElement* caller) { return header->clonePool && !IsOwnElement(header, caller); }
