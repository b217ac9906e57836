#include "core/DebugStream.h"
#include "core/Guarded.h"
#include "exec/calls/SubKQCalls.h"
#include "exec/calls/SubrCalls.h"
#include "exec/calls/Turns.h"

static bool MayEnter(const DSHeader* header, const QElement* caller)
{
    return caller->isBeingStopped != 1 && (caller != &header->invariantElement || header->invariantMayEnter);
}

// Returns whether the caller still has the data space, which it got before it was queued.
[[gnu::noinline]] static bool StillHasTurn(const DSHeader* header, const QElement* caller)
{
    if (header->entry.caller == caller)
        return true;
    DBG_REPORT(kDWarn, "wrong state");
    return false;
}

static inline DSHeader* BeginCall(DSHeader* header, QElement* caller)
{
    PrepareCallee(header, caller);
    return EnterAcquired(header, caller);
}

static DSHeader* SerialKQAcquireDSStaticProc(DSHeader* header, QElement* caller, int32_t)
{
    EContext* const runner = BeginTurn(caller);
    if (caller->state == kQERequeued && StillHasTurn(header, caller)) [[unlikely]]
        return BeginCall(header, caller);
    const Turn turn = MayEnter(header, caller) ? TakeTurn(header, caller, kRunsItself) : kTurnRefused;
    if (turn != kTurnTaken)
        return turn == kTurnQueued ? Answer(kCallerWaits) : Refuse(caller);
    ShowBusy(runner, header, caller);
    return SwitchESystemIfNeeded(header, caller) ? Answer(kCallerWaits) : BeginCall(header, caller);
}

// Returns false if the clone runs by itself, for a host. A thread that only works on its values holds its lock meanwhile.
static bool TryEnterClone(DSHeader* clone, QElement* caller)
{
    const Turnstile turnstile(clone);
    if (turnstile.TryEnter(caller))
        return true;
    const ThMutexHolder noVisitor(clone->entry.rights);
    return turnstile.TryEnter(caller);
}

// Queues the caller, which asks for a clone again after a millisecond.
static DSHeader* AskForCloneAgain(QElement* caller)
{
    TellProfilers(caller->runner, &IExecutionObserver::SuspendExecutionAndSync, caller->runner, caller);
    caller->state = kQESubroutineBusy;
    EnqESystemRunQ(caller->runner->system, caller);
    return Answer(kCallerWaits);
}

static DSHeader* EnterClone(DSHeader* pooled, QElement* caller)
{
    DSHeader* const clone = TakeClone(pooled, caller);
    if (!clone)
        return Answer(kCallerWaits);
    if (!TryEnterClone(clone, caller)) {
        GiveBackClone(clone, caller);
        return AskForCloneAgain(caller);
    }
    if (Turnstile(clone).HasToAsk(caller) && !MayStay(clone, caller)) {
        GiveBackClone(clone, caller);
        return Refuse(caller);
    }
    CountTurn(clone);
    MoveParams(pooled, clone, caller);
    ShowBusy(caller->runner, clone, caller);
    return BeginCall(clone, caller);
}

static DSHeader* PooledReentrantKQAcquireDSStaticProc(DSHeader* header, QElement* caller, int32_t)
{
    BeginTurn(caller);
    if (!HasPoolFor(header, caller))
        return caller == &header->invariantElement && !header->invariantMayEnter ? Answer(kCallerMayNot) : header;
    if (caller->state != kQERequeued && SwitchESystemIfNeeded(header, caller))
        return Answer(kCallerWaits);
    return MayEnter(header, caller) ? EnterClone(header, caller) : Refuse(caller);
}

// -- Giving back. These procedures return 0 if the caller goes on on this thread.

[[gnu::noinline]] static bool RefuseCall(const char* report)
{
    DBG_REPORT(kDWarn, report);
    return false;
}

static inline bool IsCall(OrNull<const DSHeader*> header, OrNull<const QElement*> caller)
{
    if (!header || header->entry.tag != kKQEntryRecTag)
        return RefuseCall("NULL or bad KQEntry pointer in ReleaseDS");
    return caller || RefuseCall("why no caller in ReleaseDS");
}

static int32_t SerialKQReleaseDSStaticProc(DSHeader* header, QElement* caller) { return !IsCall(header, caller) || !GiveBack(header, caller, kEndOfTurn); }

static int32_t PooledReentrantKQReleaseDSStaticProc(DSHeader* header, QElement* caller)
{
    if (!IsCall(header, caller))
        return 1;
    const bool returns = GiveBack(header, caller, kEndOfTurn);
    GiveBackClone(header, caller);
    return !returns;
}

const SubKQCallProcs gSubKQCallProcs[kCallOther] = {
    {ReentrantSubroutineKQAcquireDSStaticProc, SubroutineKQReleaseDSStaticProc},
    {SerialSubroutineKQAcquireDSStaticProc, SubroutineKQReleaseDSStaticProc},
    // Each place that calls a reentrant unit has a clone of its own, so no caller has to wait. A reset still has to
    // see the call.
    {SerialKQAcquireDSStaticProc, SerialKQReleaseDSStaticProc},
    {SerialKQAcquireDSStaticProc, SerialKQReleaseDSStaticProc},
    {PooledReentrantKQAcquireDSStaticProc, PooledReentrantKQReleaseDSStaticProc},
};

static const SubKQCallProcs* ProcsOf(SubKQCallClass callClass)
{
    if (callClass >= kCallReentrantSubroutine && callClass < kCallOther)
        return &gSubKQCallProcs[callClass];
    DBG_REPORT(kDWarn, "bad subKQCallClass");
    return nullptr;
}

static DSHeader* AcquireByClass(DSHeader* header, QElement* caller, int32_t copyInputs, SubKQCallClass callClass)
{
    const SubKQCallProcs* const procs = ProcsOf(callClass);
    return procs ? procs->acquire(header, caller, copyInputs) : nullptr;
}

// Handles whatever a plain call doesn't need. It is a function of its own so that the plain path needs no stack
// frame.
[[gnu::noinline]] static DSHeader* AcquireSlowly(DSHeader* header, QElement* caller, int32_t copyInputs, SubKQCallClass callClass) noexcept
{
    return Guarded<&AcquireByClass>(header, caller, copyInputs, callClass);
}
static DSHeader* EnterOrLeave(DSHeader* header, QElement* caller)
{
    if (!MayStay(header, caller))
        return Refuse(caller);
    CountTurn(header);
    return BeginCall(header, caller);
}
[[gnu::noinline]] static DSHeader* AskWhetherToStay(DSHeader* header, QElement* caller) noexcept { return Guarded<&EnterOrLeave>(header, caller); }

[[gnu::noinline]] static DSHeader* EnterAnyClone(DSHeader* pooled, QElement* caller) noexcept { return Guarded<&EnterClone>(pooled, caller); }

// Returns whether the caller's thread may run the unit, while no profiler, panel or reset has to take part in the
// call.
static inline bool IsPlainCall(const DSHeader* header, const QElement* caller, SubKQCallClass callClass)
{
    const EContext* const runner = caller->runner;
    return callClass >= kCallReentrant && callClass <= kCallPooled && IsOfThisThread(runner) && caller->index >= kQECallee &&
           caller->state == kQEIdle && caller->isBeingStopped != 1 && RunsOnSystemOf(header, runner) && !header->fpHeapStatus && !runner->profiling;
}

DSHeader* AcquireDSStaticProc(DSHeader* header, QElement* caller, Bool32 copyInputs, SubKQCallClass callClass) noexcept
{
    if (!IsPlainCall(header, caller, callClass)) [[unlikely]]
        return AcquireSlowly(header, caller, copyInputs, callClass);
    EContext* const runner = caller->runner;
    caller->waitingRunner = runner;
    if (callClass == kCallPooled)
        return header->clonePool ? EnterAnyClone(header, caller) : header;
    const Turnstile turnstile(header);
    if (!turnstile.TryEnter(caller)) [[unlikely]]
        return AcquireSlowly(header, caller, copyInputs, callClass);
    if (turnstile.HasToAsk(caller)) [[unlikely]]
        return AskWhetherToStay(header, caller);
    CountTurn(header);
    PrepareCallee(header, caller);
    BindCallee(header, runner);
    return header;
}

int32_t ReleaseDSStaticProc(DSHeader* header, QElement* caller, SubKQCallClass callClass)
{
    if (callClass == kCallSerial) [[likely]]
        return SerialKQReleaseDSStaticProc(header, caller);
    const SubKQCallProcs* const procs = ProcsOf(callClass);
    return procs ? procs->release(header, caller) : 0;
}
