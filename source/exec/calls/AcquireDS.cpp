#include "core/DebugStream.h"
#include "exec/calls/SubKQCalls.h"
#include "exec/calls/SubrCalls.h"
#include "exec/calls/Turns.h"

static bool MayEnter(const DSHeader* header, QElement* caller)
{
    if (caller == &header->invariantElement && !header->invariantMayEnter)
        return false;
    if (caller->isBeingStopped != 1)
        return true;
    ForgetRequest(caller);
    return false;
}

// The caller had got the data space already when it was queued.
[[gnu::noinline]] static bool StillHasTurn(const DSHeader* header, const QElement* caller)
{
    if (header->entry.caller == caller)
        return true;
    DBG_REPORT(kDWarn, "wrong state");
    return false;
}

static DSHeader* SerialKQAcquireDSStaticProc(DSHeader* header, QElement* caller, int32_t)
{
    EContext* const runner = BeginTurn(caller);
    if (caller->state == kQERequeued && StillHasTurn(header, caller)) [[unlikely]]
        return EnterAcquired(header, caller);
    const Turn turn = MayEnter(header, caller) ? TakeTurn(header, caller, kRunsItself) : kTurnRefused;
    if (turn != kTurnTaken)
        return turn == kTurnQueued ? Answer(kCallerWaits) : Refuse(caller);
    ShowBusy(runner, header, caller);
    return SwitchESystemIfNeeded(header, caller) ? Answer(kCallerWaits) : EnterAcquired(header, caller);
}

static DSHeader* PooledReentrantKQAcquireDSStaticProc(DSHeader* header, QElement* caller, int32_t)
{
    EContext* const runner = BeginTurn(caller);
    if (!HasPoolFor(header, caller))
        return caller == &header->invariantElement && !header->invariantMayEnter ? Answer(kCallerMayNot) : header;
    if (caller->state != kQERequeued && SwitchESystemIfNeeded(header, caller))
        return Answer(kCallerWaits);
    if (!MayEnter(header, caller))
        return Refuse(caller);
    DSHeader* const clone = TakeClone(header, caller);
    if (!clone)
        return Answer(kCallerWaits);
    if (TakeTurn(clone, caller, kRunsItself) != kTurnTaken) {  // nobody else has the clone, but the caller may be reset
        GiveBackClone(clone, caller);
        return Refuse(caller);
    }
    ShowBusy(runner, clone, caller);
    return EnterAcquired(clone, caller);
}

// -- Giving back. 0: the caller goes on here

[[gnu::noinline]] static bool RefuseCall(const char* report)
{
    DBG_REPORT(kDWarn, report);
    return false;
}

static inline bool IsCall(const DSHeader* header, const QElement* caller)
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
    // Each place that calls a reentrant unit has a clone for itself. So nobody waits for it, but a reset has to see the call.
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

DSHeader* AcquireDSStaticProc(DSHeader* header, QElement* caller, int32_t copyInputs, SubKQCallClass callClass)
{
    if (callClass == kCallSerial) [[likely]]  // an indirect call takes longer than the rest of the way
        return SerialKQAcquireDSStaticProc(header, caller, copyInputs);
    const SubKQCallProcs* const procs = ProcsOf(callClass);
    return procs ? procs->acquire(header, caller, copyInputs) : nullptr;
}

int32_t ReleaseDSStaticProc(DSHeader* header, QElement* caller, SubKQCallClass callClass)
{
    if (callClass == kCallSerial) [[likely]]
        return SerialKQReleaseDSStaticProc(header, caller);
    const SubKQCallProcs* const procs = ProcsOf(callClass);
    return procs ? procs->release(header, caller) : 0;
}
