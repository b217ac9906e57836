#include "exec/systems/ExecThreadLoop.h"
#include "core/DebugStream.h"
#include "core/signals/CountDown.h"
#include "core/signals/Occurrence.h"
#include "exec/calls/ResetList.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/ESysImports.h"
#include "exec/systems/ESystem.h"
#include "exec/systems/ExecObserver.h"
#include <mutex>
#include <utility>

namespace {

constexpr uint32_t kBusyRetryMs = 1;
constexpr int32_t kMostHurried = 128;  // after so many clumps, those of equal priority in the queue get their turn

// One run of the loop. The machine code that switches from clump to clump reads the first field.
class ThreadLoop {
public:
    ThreadLoop(EContext* runner, int32_t wait);
    ~ThreadLoop();
    QElement* Start(OrNull<QElement*> clump);  // prepares the run of this clump, or of the next one; returns null if the loop ends
    [[gnu::noinline]] QElement* Continue(OrNull<void*> resumePoint);  // returns the clump to run after the one that has just returned
    QElement* TakeCalled(void* resumePoint);
    bool HasReady() const { return m_runner->ready && m_runner->slice; }
    [[gnu::noinline]] QElement* TakeReady();

private:
    bool HasToGiveWay(const QElement* clump);
    QElement* TakeQueued();
    void Enter(QElement* clump);
    [[gnu::noinline]] void SwitchObserved(QElement* clump);
    bool HasOtherWork();
    void EndSlice(QElement*& clump);
    void PutBack(QElement*& clump);
    void Requeue(QElement* clump);
    void FireOccurrences(QElement*& clump);
    QElement* GiveWay(QElement* clump);
    // Returns whether the start-up thread waits in the middle of an event. It may be waiting for any of its clumps,
    // and no other thread runs those, so all of them need turns.
    bool IsShared() const { return m_runner->OnUISystem() && (m_wait || m_runner->isAwaited); }

    EContext* const m_runner;
    const int32_t m_wait;
    const int32_t m_keptReady;
    int32_t m_token = -1;   // identifies the clump's suspension to observers
    int32_t m_hurried = 0;  // number of clumps that overtook others of equal priority in the queue
    bool m_hasSlice = CDMgrGetRegister() != 0;  // whether the start-up thread's clumps have been given time in this loop
};

}  // namespace

extern "C" {
// Enters the clump's code, then that of each clump that NextElement returns, until it returns null.
void RunClumps(ThreadLoop* loop, QElement* first);
QElement* NextElement(ThreadLoop* loop, OrNull<void*> resumePoint);
}
static_assert(offsetof(QElement, dataSpace) == 8 && offsetof(QElement, resumePoint) == 12);
// CompiledCode.h relies on these.
static_assert(offsetof(EContext, running) == 16 && offsetof(EContext, ready) == 96 && offsetof(EContext, keepsReady) == 100);
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Winvalid-offsetof"  // without base classes the offset is the same as in C
static_assert(offsetof(PrEQ, queue) + offsetof(ExecQ, top) == 76);
#pragma GCC diagnostic pop

// Returns the clump to run next. Most clumps make one other clump ready and end, or call a unit, so only these cases
// are handled here. Each path ends by calling one other function, so this one needs no stack frame.
QElement* NextElement(ThreadLoop* loop, OrNull<void*> resumePoint)
{
    if (!resumePoint)
        return loop->HasReady() ? loop->TakeReady() : loop->Continue(nullptr);
    QElement* const called = loop->TakeCalled(resumePoint);
    return called ? called : loop->Continue(resumePoint);
}

// Returns whether the clump has to wait for the queue: a more urgent clump waits there, or clumps of equal priority
// have been overtaken too often.
inline bool ThreadLoop::HasToGiveWay(const QElement* clump)
{
    const int32_t top = m_runner->system->queue.top;
    return top && (top > clump->dataSpace->lookupPriority + 1 || ++m_hurried > kMostHurried);
}

// Returns the clump to go on with after a call of a unit, or after the return from one. Neither is a reason to give
// way to other clumps.
inline QElement* ThreadLoop::TakeCalled(void* resumePoint)
{
    if (!m_runner->hasCalled)
        return nullptr;
    m_runner->hasCalled = false;
    if (!m_runner->slice || !m_runner->keepsReady || m_runner->ready || ExecObserverDispatcher::HasObservers())
        return nullptr;
    QElement* const called = m_runner->running;
    if (HasToGiveWay(called))
        return nullptr;
    called->resumePoint = resumePoint;
    return called;
}

QElement* ThreadLoop::TakeReady()
{
    // Take the clump before looking at it: the ticker may move it to the queue at any moment, and then another thread
    // may end its unit.
    QElement* ready = m_runner->ready.Exchange(nullptr);
    if (!ready)
        return Continue(nullptr);
    if (!ready->resumePoint || HasToGiveWay(ready)) {
        EnqESystemRunQ(m_runner->system, ready);
        return Continue(nullptr);
    }
    ready->runner = m_runner;
    m_runner->running = ready;
    EndDue(ready);
    m_runner->subroutineCaller = nullptr;  // the previous clump may be in a subroutine that waits
    if (ExecObserverDispatcher::HasObservers()) [[unlikely]]
        SwitchObserved(ready);
    return ready;
}

// Notifies observers as if the clump had waited in the queue.
void ThreadLoop::SwitchObserved(QElement* clump)
{
    TellObservers(&IExecutionObserver::EnqueuedElement, clump);
    TellObservers(&IExecutionObserver::SuspendElement, m_token);
    Enter(clump);
}

QElement* ThreadLoop::TakeQueued()
{
    TellObservers(&IExecutionObserver::TurnOffProfiling, m_runner);
    QElement* clump = DeqExecQ(m_runner->system, m_wait, m_runner);
    if (clump && m_wait && clump->state == kQESubroutineBusy)
        ThSleep(kBusyRetryMs);
    return clump;
}

// Returns the caller of the subroutine that the clump belongs to, past any subroutines between them; null if it
// belongs to none. If a context is given, these callers are assigned to it.
static QElement* CallerOfSubroutine(QElement* clump, OrNull<EContext*> runner = nullptr)
{
    QElement* caller = nullptr;
    while (clump->dataSpace && clump == &clump->dataSpace->entry.callee && clump->dataSpace->isSubroutine && clump->dataSpace->entry.caller) {
        caller = clump = clump->dataSpace->entry.caller;
        if (runner)
            caller->runner = runner;
    }
    return caller;
}

QElement* ThreadLoop::Start(OrNull<QElement*> clump)
{
    m_hurried = 0;
    for (;; clump = nullptr) {
        if (!clump)
            clump = TakeQueued();
        m_runner->running = clump;
        if (!clump)
            return nullptr;
        m_runner->slice = 1;
        // Other threads change something first and then clear the counter. Reading in the other order would miss the
        // change.
        std::atomic_thread_fence(std::memory_order_seq_cst);
        if (!m_runner->alive)
            return nullptr;
        if (clump->dataSpace->isSubroutine && !m_runner->subroutineCaller)
            m_runner->subroutineCaller = CallerOfSubroutine(clump, m_runner);
        if (clump->resumePoint)
            break;
        EndDue(clump);
        DBG_REPORT(kDWarn, "no pc for current element qe:" << static_cast<const void*>(clump));
    }
    Enter(clump);
    return clump;
}

void ThreadLoop::Enter(QElement* clump)
{
    clump->runner = m_runner;
    EndDue(clump);
    m_token = -1;
    TellObservers(&IExecutionObserver::PrepareToSuspendElement, clump, &m_token);
    IExecutionObserver* const observer = ExecObserverDispatcher::Listener();
    m_runner->isObserved = observer != nullptr;
    if (observer) {
        observer->SyncronizeState(IExecutionObserver::kBeforeClump, m_runner, clump);
        observer->ResumeExecution(m_runner, clump);
    } else {
        m_runner->profiling = 0;
    }
    m_runner->inCode = m_runner->resetAware ? kInCodeAwareOfReset : kInCode;
}

// Returns whether the start-up thread has other work to do: events wait, or its clumps have had their time. Clients,
// hosts and signals need this thread also without an event. It checks only now and then.
bool ThreadLoop::HasOtherWork()
{
    if (!m_runner->OnUISystem() || CDMgrGetRegister() != 0)
        return false;
    if (Component<IJQManager>::Get().WEventAvail())
        return true;
    CDMgrSetRegister(GetExecSlice());
    return std::exchange(m_hasSlice, true);
}

// Puts the start-up thread's clump back into the queue. The thread may next wait for this very clump, and no other
// thread would run it.
void ThreadLoop::PutBack(QElement*& clump)
{
    if (m_runner->OnUISystem() && clump)
        Requeue(std::exchange(clump, nullptr));
}

// Queues the clump again. A subroutine's clump is queued above all others, and the thread that takes it finds its
// callers through it.
void ThreadLoop::Requeue(QElement* clump)
{
    m_runner->othersFirst = IsShared() && clump->dataSpace->isSubroutine;
    SetDue(clump);
    m_runner->running = m_runner->subroutineCaller = nullptr;
    EnqESystemRunQ(m_runner->system, clump);
}

void ThreadLoop::EndSlice(QElement*& clump)
{
    const bool hasToPump = m_wait && (!m_runner->slice || HasOtherWork());  // a slice ends only if other clumps of the system wait
    if (!hasToPump)
        return;
    PutBack(clump);
    ThMsgPump(m_runner->pauseWord);
}

void ThreadLoop::FireOccurrences(QElement*& clump)
{
    const bool isPending = OccurrencesPending(m_runner->occurrenceGroup);
    if (isPending)
        PutBack(clump);
    if (isPending && !clump)
        m_runner->running = nullptr;  // callbacks may ask which clump runs
    if (isPending || !m_runner->OnUISystem())  // what occurs after this check waits for the next one
        FireESystemOccurrences(m_runner);
}

// Returns the clump to run next, which may be the given one.
QElement* ThreadLoop::GiveWay(QElement* clump)
{
    if (HasToRest(m_runner) && m_runner->system->queue.Top()) {
        Requeue(clump);
        return nullptr;
    }
    const bool asksAgain = clump->state == kQESubroutineBusy;
    if (asksAgain)
        ThSleep(kBusyRetryMs);
    if (m_runner->subroutineCaller && !((asksAgain || IsShared()) && m_runner->system->queue.Top()))
        return clump;
    if (m_runner->subroutineCaller) {
        Requeue(clump);  // the clump that it waits for may have been put back, too
        return nullptr;
    }
    TellObservers(&IExecutionObserver::EnqueuedElement, clump);
    return YieldExecQ(m_runner->system, clump, m_runner);
}

QElement* ThreadLoop::Continue(OrNull<void*> resumePoint)
{
    m_runner->inCode = kOutsideCode;
    m_runner->hasCalled = false;
    ReleaseReadyElement(m_runner);
    // The clump that returned may not be the one that was entered, because clumps run others inline. The context
    // names a finished clump until it names the next one, so that a unit with work left never looks idle.
    QElement* clump = nullptr;
    if (resumePoint && (clump = m_runner->running)) {
        clump->resumePoint = resumePoint;
        clump->timesDue++;
    } else if (m_runner->OnUISystem())
        m_runner->running = nullptr;  // otherwise the start-up thread, which may close the clump's unit from here, would wait for itself
    if (QEFinished(m_runner->synchronous))
        m_runner->alive = 0;
    if (clump)
        TellObservers(&IExecutionObserver::SuspendExecutionAndSync, m_runner, clump);
    else
        m_runner->subroutineCaller = nullptr;  // a subroutine may wait for the main thread at its end
    const bool leave = !m_wait && HasOtherWork();
    EndSlice(clump);
    FireOccurrences(clump);
    if (leave || !m_runner->alive) {
        m_runner->running = clump;
        TellObservers(&IExecutionObserver::SuspendElement, m_token);
        return nullptr;
    }
    if (clump)
        clump = GiveWay(clump);
    TellObservers(&IExecutionObserver::SuspendElement, m_token);
    return Start(clump);
}

static void SetUIAway(PrEQ* system, bool away)
{
    std::lock_guard lock(system->lock);
    system->isUIAway = away;
}

ThreadLoop::ThreadLoop(EContext* runner, int32_t wait) : m_runner(runner), m_wait(wait), m_keptReady(runner->keepsReady)
{
    ReleaseReadyElement(runner);
    // A loop that waits for one clump, or accepts only some, has to see each of them.
    runner->keepsReady = wait && !runner->OnUISystem() && !runner->synchronous && !runner->filter;
    // While the start-up thread is in this loop, other threads needn't call it.
    if (runner->OnUISystem() && !runner->synchronous)
        SetUIAway(runner->system, false);
}

ThreadLoop::~ThreadLoop()
{
    PrEQ* system = m_runner->system;
    ReleaseReadyElement(m_runner);
    m_runner->keepsReady = m_keptReady;
    if (m_runner->running)
        Requeue(m_runner->running);
    m_runner->slice = 0;
    if (!m_runner->OnUISystem())
        return;
    if (!m_runner->synchronous)
        SetUIAway(system, true);
    const bool occurred = !m_runner->running && OccurrencesPending(m_runner->occurrenceGroup);
    if (system->wakeHook && (system->queue.count || occurred))
        system->wakeHook();
}

int32_t ExecThreadLoop(EContext* runner, bool wait)
{
    ThreadLoop loop(runner, wait);
    if (runner->OnUISystem())
        ProcessResetDataSpaces();
    FireESystemOccurrences(runner);
    if (QElement* first = loop.Start(runner->running))
        RunClumps(&loop, first);
    return 0;
}

QElement* GetCurrentQElement()
{
    const EContext* runner = GetCurrentECTX();
    return runner ? runner->running.Get() : nullptr;
}

QElement& StoppedFor(QElement& clump)
{
    QElement* const caller = CallerOfSubroutine(&clump);
    return caller ? *caller : clump;
}

bool IsStopped(const QElement& clump) { return __atomic_load_n(&StoppedFor(const_cast<QElement&>(clump)).isBeingStopped, __ATOMIC_RELAXED); }

bool IsCurrentClumpStopped()
{
    const QElement* const clump = GetCurrentQElement();
    return clump && IsStopped(*clump);
}

int32_t TakePauseWord(EContext* runner, Bool32 keep)
{
    return keep ? runner->pauseWord : std::exchange(runner->pauseWord, 0);
}
