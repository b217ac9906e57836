#include "exec/calls/Turns.h"
#include "core/DebugStream.h"
#include "core/lists/PtrCache.h"
#include "exec/dataspace/CalledDataSpaces.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/notices/KQNotifications.h"
#include "exec/systems/ESysImports.h"
#include "exec/systems/ESystem.h"
#include <algorithm>

// -- Taking

static Turn TakeOrQueue(DSHeader* header, QElement* caller, WaitKind kind)
{
    const ThMutexHolder holder(header->entry.rights);
    if (caller->isBeingStopped)  // its reset has already looked for it here
        return kTurnRefused;
    const Turnstile turnstile(header);
    if (!turnstile.TryEnter(caller)) {
        caller->waitKind = kind;
        SetDue(caller, kDueForTurn);  // otherwise its program could end while it stands here
        EnQUnprotected(header->entry.waitQueue, caller);
        if (turnstile.HasToWait(caller))
            return kTurnQueued;
        EndDue(caller);
    }
    turnstile.TakeOffOthersMarks(caller);
    return kTurnTaken;
}

Turn WaitForTurn(DSHeader* header, QElement* caller, WaitKind kind)
{
    EContext* const runner = caller->runner;
    TellProfilers(runner, &IExecutionObserver::SuspendExecutionAndSync, runner, caller);
    const Turn turn = TakeOrQueue(header, caller, kind);
    if (turn != kTurnQueued)
        TellProfilers<EContext*, QElement*>(runner, &IExecutionObserver::ResumeExecution, runner, caller);
    // A stop may have looked into the clone without the lock, just before the caller took it.
    if (turn == kTurnTaken && HasPoolFor(header, caller) && Turnstile(header).HasToAsk(caller) && !MayStay(header, caller))
        return kTurnRefused;
    if (turn == kTurnTaken)
        CountTurn(header);
    return turn;
}

PrEQ* SystemForCall(const DSHeader* header, const EContext* runner)
{
    int32_t index;
    if (header->prefEClass != -1)
        index = int32_t(header->systemIndex);
    else if (header->lookupPriority <= runner->threadLevel || runner->systemClass == kExtraESystemClass)
        return nullptr;
    else
        index = ESystemIndexFor(header->lookupPriority, runner->systemClass);
    PrEQ* const system = index == runner->index ? runner->system : GetESystem(index);
    return system == runner->system ? nullptr : system;
}

bool SwitchESystem(DSHeader* header, QElement* caller)
{
    EContext* const runner = caller->runner;
    PrEQ* const system = SystemForCall(header, runner);
    if (!system)
        return false;
    TellProfilers(runner, &IExecutionObserver::SuspendExecutionAndSync, runner, caller);
    if (header->entry.caller != caller && !header->clonePool)
        DBG_REPORT(kDWarn, "why??");
    caller->state = kQERequeued;
    EnqESystemRunQ(system, caller);
    return true;
}

void StartCalleeOn(DSHeader* header, PrEQ* system)
{
    header->entry.callee.resumePoint = header->entryAddress;
    header->entry.callee.state = kQEBusy;
    header->entry.system = system;
}

// -- Giving back

namespace {

class TurnOver {
public:
    TurnOver(DSHeader* header, QElement* caller, TurnEnd end, EContext* runner)
        : m_header(header), m_caller(caller), m_end(end), m_runner(runner),
          m_home(caller->waitingRunner ? caller->waitingRunner->system : m_runner->system)
    {
    }
    bool Run();
    bool MayStay();

private:
    void EndReset();
    bool MayTakeOver(const QElement* waiter) const;
    QElement* NextWaiter();
    void PassOn();
    void LetRun(QElement* waiter);
    bool ReturnsHere() const { return !m_yields && m_runner->slice && m_runner->system == m_home; }
    void QueueOthers();

    DSHeader* const m_header;
    QElement* const m_caller;
    const TurnEnd m_end;
    EContext* const m_runner;
    PrEQ* const m_home;            // the execution system that the caller came from
    bool m_yields = false;         // whether it gives way to a more urgent caller
    QElement* m_refused = nullptr;  // waiters that are being reset, linked to each other
    QElement* m_next = nullptr;     // the clump that runs now, and its system
    PrEQ* m_nextSystem = nullptr;
};

bool TurnOver::Run()
{
    TellProfilers(m_runner, &IExecutionObserver::KQExit, m_runner, m_caller, &m_header->entry, m_header);
    {
        const ThMutexHolder holder(m_header->entry.rights);
        EndReset();
        CountTurn(m_header);
        SetDue(m_caller);
        PassOn();
    }
    ForgetRequest(m_caller);
    const bool returns = ReturnsHere();
    if (returns) {
        m_caller->runner = m_runner;
        m_runner->running = m_caller;
        EndDue(m_caller);
    } else {
        TellProfilers(m_runner, &IExecutionObserver::SuspendExecutionAndSync, m_runner, m_caller);
    }
    if (!m_next && ShowsRuns(m_header, m_caller))
        NotifyDSRunState(m_runner, m_header->unit, kDSIdle, m_header);
    TellProfilers(m_runner, &IExecutionObserver::SubKQEntranceFromExit, m_runner, &m_header->entry, nullptr, m_caller, returns ? m_caller : nullptr);
    QueueOthers();
    if (!returns)
        EnqESystemRunQ(m_home, m_caller);
    return returns;
}

bool TurnOver::MayStay()
{
    {
        const ThMutexHolder holder(m_header->entry.rights);
        Turnstile(m_header).TakeOffOthersMarks(m_caller);
        if (!m_caller->isBeingStopped)
            return true;
        EndReset();
        PassOn();
    }
    QueueOthers();
    return false;
}

// Tells the caller that its call was stopped by a reset of the called unit, if the call has a status for that.
static void TellOfStop(const QElement* caller)
{
    const KQParamTable* const call = CallOf(caller);
    if (CallStatus* const status = call ? StatusOf(*call) : nullptr)
        status->status = kStoppedErr;
}

// Ends a reset of the unit together with the run that it stopped.
void TurnOver::EndReset()
{
    if (m_header->entry.callee.isBeingStopped && !m_caller->isBeingStopped && !IsOwnElement(m_header, m_caller))
        TellOfStop(m_caller);
    Turnstile(m_header).TakeOffMarks();
    if (m_caller == &m_header->invariantElement)
        m_header->invariantMayEnter = 1;
}

bool TurnOver::MayTakeOver(const QElement* waiter) const
{
    return !waiter->isBeingStopped && (waiter != &m_header->invariantElement || m_header->invariantMayEnter);
}

QElement* TurnOver::NextWaiter()
{
    ExecQ* const queue = m_header->entry.waitQueue;
    while (queue->count) {
        QElement* const waiter = DeqUnprotected(queue);
        if (MayTakeOver(waiter))
            return waiter;
        ForgetRequest(waiter);
        waiter->link = std::exchange(m_refused, waiter);
    }
    return nullptr;
}

// Gives the data space to the next caller. It never becomes free while a caller waits for it. Once it is free, other
// callers take it without the lock, so the entry's caller is changed last.
void TurnOver::PassOn()
{
    QElement* const waiter = NextWaiter();
    m_header->running = waiter != nullptr;
    if (waiter) {
        LetRun(waiter);
    } else {
        m_header->entry.callee.state = kQEIdle;
        if (m_end == kEndOfCalleesRun)
            m_header->entry.callee.stage = 0;
    }
    __atomic_store_n(&m_header->entry.caller, waiter, __ATOMIC_RELEASE);
    if (waiter)
        EndDue(waiter);
}

void TurnOver::LetRun(QElement* waiter)
{
    const EContext* const home = waiter->waitingRunner;
    PrEQ* const system = SystemForCall(m_header, home);
    if (waiter->waitKind == kRunsItself) {
        m_header->callerRecord = 1;
        waiter->state = kQERequeued;
        m_next = waiter;
        m_nextSystem = system ? system : home->system;
        return;
    }
    PrepareCallee(m_header, waiter);
    m_next = &m_header->entry.callee;
    const bool staysHere = m_header->prefEClass == -1 && home->system == m_runner->system;
    m_nextSystem = staysHere ? m_runner->system : system ? system : home->system;
    m_yields = m_end == kEndOfCalleesRun && m_nextSystem == m_runner->system &&
               waiter->dataSpace->lookupPriority > m_caller->dataSpace->lookupPriority;
    StartCalleeOn(m_header, m_nextSystem);
}

void TurnOver::QueueOthers()
{
    while (QElement* const waiter = m_refused) {
        m_refused = waiter->link;
        EnqESystemRunQ(waiter->waitingRunner->system, waiter);
    }
    if (m_next)
        EnqESystemRunQ(m_nextSystem, m_next);
}

}  // namespace

bool MayStay(DSHeader* header, QElement* caller) { return TurnOver(header, caller, kEndOfTurn, caller->runner).MayStay(); }
bool EndTurn(DSHeader* header, QElement* caller, TurnEnd end) { return TurnOver(header, caller, end, GetCurrentECTX()).Run(); }

// -- Panels

void NotifyDSRunState(const EContext* runner, Gexon* unit, DSRunState what, DSHeader* header)
{
    header->runningNotified = what == kDSBusy;
    if (runner->OnUISystem())
        Notify_KQExecDSRunStateChanged(unit, 0);
    else  // without memory for the event the panel is told of the next change
        (void)Component<IJQMain>::Get().PostUserEvent(kRunStateEvent, {uint32_t(uintptr_t(unit)), uint32_t(uintptr_t(header))}, 0);
}

// -- Pools

void MoveParams(const DSHeader* pooled, const DSHeader* clone, const QElement* caller)
{
    constexpr uint32_t kInCalleesDataSpace = 0x10000000;
    KQParamTable* const call = CallOf(caller);
    const intptr_t distance = reinterpret_cast<const uint8_t*>(clone) - reinterpret_cast<const uint8_t*>(pooled);
    for (int32_t i = 0; call && i < call->count; i++)
        if (KQParam& param = call->Params()[i]; param.value && param.size & kInCalleesDataSpace)
            param.value = static_cast<uint8_t*>(param.value) + distance;
}

// Returns whether code prepares the runs of each new clone, or of the clones that it calls.
static bool PreparesClones(DSHeader* header)
{
    return header->invariantCode || std::ranges::any_of(CallsOf(header), [](const DSCall& call) {
        return call.dataSpace && call.dataSpace->Header()->isReentrantInstance && PreparesClones(call.dataSpace->Header());
    });
}

// Waits until the main thread has made a clone or another call has given one back. If all threads waited, none could run the code that
// prepares the new clone. So another thread does this one's other work meanwhile.
static DataSpace* AwaitClone(DSHeader* pooled, EContext* runner)
{
    const ReplacedThread replaced(PreparesClones(pooled) ? runner : nullptr);
    return pooled->clonePool->GetElt();
}

DSHeader* TakeClone(DSHeader* pooled, QElement* caller)
{
    DataSpace* const free = pooled->clonePool->TakeAny();
    DataSpace* const clone = free ? free : AwaitClone(pooled, caller->runner);
    DSHeader* const calling = caller->dataSpace;
    if (!clone && caller->isBeingStopped == 1) {
        TellProfilers(caller->runner, &IExecutionObserver::SuspendExecutionAndSync, caller->runner, caller);
        EnqESystemRunQ(caller->runner->system, caller);  // asks once more, and is refused
        return nullptr;
    }
    if (!clone) {
        caller->state = kQESuspended;
        CodeErrorStopMsg(calling->owner, CallOf(caller) ? CallOf(caller)->callerNode : 0, kNoCloneErr, pooled->unit);
        TellProfilers(caller->runner, &IExecutionObserver::SuspendExecutionAndSync, caller->runner, caller);
        return nullptr;
    }
    ExecUnits().SetCloneCaller(clone->Header()->unit, calling->unit);
    return clone->Header();
}

void GiveBackClone(DSHeader* clone, const QElement* caller)
{
    if (HasPoolFor(clone, caller))
        clone->clonePool->ReleaseElt(clone->owner);
}
