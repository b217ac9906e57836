// Calls in which the called unit's own clump runs it, so that the unit may move to another execution system without
// its caller.
#include "core/DebugStream.h"
#include "core/Guarded.h"
#include "exec/calls/SubKQCalls.h"
#include "exec/calls/SubrCalls.h"
#include "exec/calls/Turns.h"

static bool IsEntry(OrNull<const KQEntryRec*> entry, const char* report)
{
    if (entry && entry->tag == kKQEntryRecTag)
        return true;
    DBG_REPORT(kDWarn, report);
    return false;
}

static int32_t AskAgain(QElement* caller)
{
    ForgetRequest(caller);
    EnqESystemRunQ(caller->runner->system, caller);
    return 0;
}

// Call when the caller has the data space. Returns 1 if the caller's thread runs the unit now.
static int32_t RunCallee(DSHeader* header, QElement* caller)
{
    EContext* const runner = caller->runner;
    PrepareCallee(header, caller);
    ShowBusy(runner, header, caller);
    if (PrEQ* const system = RunsOnSystemOf(header, runner) ? nullptr : SystemForCall(header, runner)) {
        StartCalleeOn(header, system);
        TellProfilers(runner, &IExecutionObserver::CallChainIDUpdate, runner, caller, header, 0);
        TellProfilers(runner, &IExecutionObserver::SuspendExecutionAndSync, runner, caller);
        EnqESystemRunQ(system, &header->entry.callee);
        return 0;
    }
    EnterAcquired(header, caller);
    GoOnWithCallee(&header->entry, runner);
    return 1;
}

static int32_t EnterUnit(DSHeader* header, QElement* caller)
{
    switch (TakeTurn(header, caller, kCalleeRunsForIt)) {
    case kTurnTaken: return RunCallee(header, caller);
    case kTurnRefused: GiveBackClone(header, caller); return AskAgain(caller);
    case kTurnQueued: break;
    }
    return 0;
}

int32_t KQEntrance(QElement* caller, KQEntryRec* entry)
{
    if (!IsEntry(entry, "NULL or bad KQEntry pointer in KQEntrance"))
        return 0;
    DSHeader* const header = HeaderOf(entry);
    if (header->isSubroutine)
        return EnterSubroutineAsUnit(header, caller) != nullptr;
    caller->waitingRunner = BeginTurn(caller);
    return caller->isBeingStopped == 1 ? AskAgain(caller) : EnterUnit(header, caller);
}

DSHeader* PooledKQEntrance(QElement* caller, KQEntryRec* entry)
{
    if (!IsEntry(entry, "NULL or bad KQEntry pointer in KQEntrance"))
        return nullptr;
    DSHeader* header = HeaderOf(entry);
    if (header->isSubroutine)
        return EnterSubroutineAsUnit(header, caller);
    caller->waitingRunner = BeginTurn(caller);
    if (caller->isBeingStopped == 1 || (caller == &header->invariantElement && !header->invariantMayEnter)) {
        AskAgain(caller);
        return nullptr;
    }
    if (HasPoolFor(header, caller)) {
        DSHeader* const clone = TakeClone(header, caller);
        if (!clone)
            return nullptr;
        MoveParams(header, clone, caller);
        header = clone;
    }
    return EnterUnit(header, caller) ? header : nullptr;
}

static QElement* EndCall(KQEntryRec* entry)
{
    QElement* const nobody = reinterpret_cast<QElement*>(uintptr_t(1));
    if (!IsEntry(entry, "NULL or bad KQEntry pointer in KQExit"))
        return nobody;
    QElement* const caller = entry->caller;
    if (!caller) {
        DBG_REPORT(kDWarn, "why no caller in KQExit");
        return nobody;
    }
    DSHeader* const header = HeaderOf(entry);
    const bool returns = EndTurn(header, caller, kEndOfCalleesRun);
    if (returns)
        caller->runner->hasCalled = true;
    GiveBackClone(header, caller);
    return returns ? caller : nullptr;
}

// These handle whatever a plain end of a call doesn't need. They are functions of their own so that the plain path
// needs no stack frame.
[[gnu::noinline]] static QElement* EndCallSlowly(KQEntryRec* entry) noexcept { return Guarded<&EndCall>(entry); }
[[gnu::noinline]] static QElement* EndCallOfClone(DSHeader* clone, QElement* caller) noexcept
{
    GiveBackClone(clone, caller);
    return caller;
}

QElement* KQExit(KQEntryRec* entry) noexcept
{
    DSHeader* const header = HeaderOf(entry);
    QElement* const caller = entry && entry->tag == kKQEntryRecTag ? entry->caller : nullptr;
    if (!caller || !IsPlainEnd(header, caller) || !GiveBackPlainly(header, caller, kEndOfCalleesRun)) [[unlikely]]
        return EndCallSlowly(entry);
    caller->runner->hasCalled = true;
    return header->clonePool ? EndCallOfClone(header, caller) : caller;
}
