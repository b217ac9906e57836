#include "core/DebugStream.h"
#include "core/threads/Atomic.h"
#include "exec/calls/SubKQCalls.h"
#include "exec/calls/Turns.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/panel/DCOCopy.h"

static DSHeader* Answer(AcquireResult result) { return reinterpret_cast<DSHeader*>(result); }

// The caller runs again after it has waited or moved.
static void RunsAgain(QElement* caller) { caller->state = caller->index < kQEFirstClump ? kQEPanelEventCame : kQEIdle; }

static DSHeader* Enter(DSHeader* header, QElement* caller)
{
    EContext* const context = caller->context;
    if (caller->state == kQERequeued || caller->state == kQESubroutineBusy)
        RunsAgain(caller);
    header->entry.callee.context = context;
    header->entry.system = context->system;
    TellProfilers(context, &IExecutionObserver::SubKQEntrance, context, caller, &header->entry.callee, ObserverWord(caller));
    return header;
}

// -- Subroutines: the caller's thread runs them at once, and nothing else meanwhile

static bool IsStopped(const EContext* context, const QElement* caller)
{
    constexpr uint8_t kEndsWithSubroutine = 5;
    if (const QElement* const outermost = context->subroutineCaller)
        return outermost->eventWait == 1 || outermost->eventWait == kEndsWithSubroutine;
    return caller->eventWait == 1;
}

static DSHeader* EnterSubroutine(DSHeader* header, QElement* caller)
{
    header->running = 1;
    if (!caller->context->subroutineCaller)
        caller->context->subroutineCaller = caller;
    header->entry.caller = caller;
    return Enter(header, caller);
}

static DSHeader* ReentrantSubroutineKQAcquireDSStaticProc(DSHeader* header, QElement* caller, int32_t)
{
    if (IsStopped(BeginTurn(caller), caller))
        return Answer(kCallerMayNot);
    *header->entry.busy = 1;
    return EnterSubroutine(header, caller);
}

static AcquireResult CopyInputs(DSHeader* header, QElement* caller)
{
    const MgErr err = CopyConnectorDCOs(header, CallOf(caller));
    if (!err)
        return kInputsCopied;
    QElement* const outermost = caller->context->subroutineCaller;
    if (outermost)
        outermost->state = kQERunsElsewhere;
    else
        caller->state = kQESuspended;
    CodeErrorStopMsg(caller->dataSpace->owner, 0, err, header->unit);
    return outermost ? kCallerMayNot : kCallerWaits;
}

static DSHeader* SerialSubroutineKQAcquireDSStaticProc(DSHeader* header, QElement* caller, int32_t copyInputs)
{
    if (IsStopped(BeginTurn(caller), caller))
        return Answer(kCallerMayNot);
    if (!AtomicExchangeSet(header->entry.busy))
        return EnterSubroutine(header, caller);
    if (copyInputs)
        return Answer(CopyInputs(header, caller));
    caller->waitedDataSpace = header;
    caller->state = kQESubroutineBusy;
    return Answer(kCalleeBusy);
}

// -- Other units

static bool MayEnter(const DSHeader* header, QElement* caller)
{
    if (caller == &header->invariantElement && !header->invariantMayEnter)
        return false;
    if (caller->eventWait != 1)
        return true;
    ForgetRequest(caller);
    return false;
}

// The caller has got the data space already, and was queued then.
static bool HasTurn(const DSHeader* header, const QElement* caller)
{
    if (caller->state != kQERequeued)
        return false;
    if (header->entry.caller == caller)
        return true;
    DBG_REPORT(kDWarn, "wrong state");
    return false;
}

static DSHeader* SerialKQAcquireDSStaticProc(DSHeader* header, QElement* caller, int32_t)
{
    EContext* const context = BeginTurn(caller);
    if (HasTurn(header, caller))
        return Enter(header, caller);
    const Turn turn = MayEnter(header, caller) ? TakeTurn(header, caller, kRunsItself) : kTurnRefused;
    if (turn != kTurnTaken)
        return Answer(turn == kTurnQueued ? kCallerWaits : kCallerMayNot);
    ShowBusy(context, header, caller);
    return SwitchESystemIfNeeded(header, caller) ? Answer(kCallerWaits) : Enter(header, caller);
}

static DSHeader* PooledReentrantKQAcquireDSStaticProc(DSHeader* header, QElement* caller, int32_t)
{
    EContext* const context = BeginTurn(caller);
    if (!HasPoolFor(header, caller))
        return caller == &header->invariantElement && !header->invariantMayEnter ? Answer(kCallerMayNot) : header;
    if (caller->state != kQERequeued && SwitchESystemIfNeeded(header, caller))
        return Answer(kCallerWaits);
    if (!MayEnter(header, caller))
        return Answer(kCallerMayNot);
    DSHeader* const clone = TakeClone(header, caller);
    if (!clone)
        return Answer(kCallerWaits);
    (void)TakeTurn(clone, caller, kRunsItself);  // nobody else has the clone
    ShowBusy(context, clone, caller);
    return Enter(clone, caller);
}

// -- Giving back. 0: the caller goes on here

static bool IsCall(const DSHeader* header, const QElement* caller)
{
    const bool isEntry = header && header->entry.tag == kKQEntryRecTag;
    if (!isEntry)
        DBG_REPORT(kDWarn, "NULL or bad KQEntry pointer in ReleaseDS");
    else if (!caller)
        DBG_REPORT(kDWarn, "why no caller in ReleaseDS");
    return isEntry && caller;
}

static int32_t SerialKQReleaseDSStaticProc(DSHeader* header, QElement* caller)
{
    return !IsCall(header, caller) || !EndTurn(header, caller, kEndOfTurn);
}

static int32_t SubroutineKQReleaseDSStaticProc(DSHeader* header, QElement* caller)
{
    EContext* const context = caller->context;
    TellProfilers(context, &IExecutionObserver::KQExit, context, caller, &header->entry, header);
    TellProfilers(context, &IExecutionObserver::SubKQEntranceFromExit, context, &header->entry, nullptr, caller, caller);
    const bool isStopped = caller->state == kQERunsElsewhere;
    if (isStopped)
        caller->state = kQESuspended;
    else
        TellObservers(&IExecutionObserver::SyncronizeState, IExecutionObserver::kAfterExit, context, caller);
    header->running = 0;
    header->entry.callee.context = nullptr;
    header->entry.caller = nullptr;
    if (context->subroutineCaller == caller)
        context->subroutineCaller = nullptr;
    context->running = caller;
    AtomicExchangeClear(header->entry.busy);
    return isStopped;
}

static int32_t PooledReentrantKQReleaseDSStaticProc(DSHeader* header, QElement* caller)
{
    if (!IsCall(header, caller))
        return 1;
    const bool returns = EndTurn(header, caller, kEndOfTurn);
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

static const SubKQCallProcs* ProcsOf(int32_t callClass)
{
    if (callClass >= 0 && callClass < kCallOther)
        return &gSubKQCallProcs[callClass];
    DBG_REPORT(kDWarn, "bad subKQCallClass");
    return nullptr;
}

DSHeader* AcquireDSStaticProc(DSHeader* header, QElement* caller, int32_t copyInputs, int32_t callClass)
{
    const SubKQCallProcs* const procs = ProcsOf(callClass);
    return procs ? procs->acquire(header, caller, copyInputs) : nullptr;
}

int32_t ReleaseDSStaticProc(DSHeader* header, QElement* caller, int32_t callClass)
{
    const SubKQCallProcs* const procs = ProcsOf(callClass);
    return procs ? procs->release(header, caller) : 0;
}
