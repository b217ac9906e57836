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
constexpr int32_t kMostHurried = 128;  // then the equals that wait in the queue get their turn

// One run of the loop. The machine code that goes from clump to clump reads the first field.
class ThreadLoop {
public:
    ThreadLoop(EContext* runner, int32_t wait);
    ~ThreadLoop();
    QElement* Start(OrNull<QElement*> clump);  // prepares its run, or that of the next one; null: the loop ends
    [[gnu::noinline]] QElement* Continue(OrNull<void*> resumePoint);  // what runs after the clump that has just returned
    QElement* TakeCalled(void* resumePoint);
    bool HasReady() const { return m_runner->ready && m_runner->slice; }
    [[gnu::noinline]] QElement* TakeReady();

private:
    bool HasToGiveWay(const QElement* clump);
    QElement* TakeQueued();
    void Enter(QElement* clump);
    [[gnu::noinline]] void SwitchObserved(QElement* clump);
    bool HasEvents();
    void EndSlice(QElement*& clump);
    void PutBack(QElement*& clump);
    void Requeue(QElement* clump);
    void FireOccurrences(QElement*& clump);
    QElement* GiveWay(QElement* clump);
    // What the start-up thread waits for in the middle of an event may be any of its clumps, and nobody else runs them.
    bool IsShared() const { return m_runner->OnUISystem() && (m_wait || m_runner->isAwaited); }

    EContext* const m_runner;
    const int32_t m_wait;
    const int32_t m_keptReady;
    int32_t m_token = -1;   // of the clump's suspension, for observers
    int32_t m_hurried = 0;  // clumps that overtook equals in the queue
};

}  // namespace

extern "C" {
// Enters the clump's code, then that of whatever NextElement names, until it names none.
void RunClumps(ThreadLoop* loop, QElement* first);
QElement* NextElement(ThreadLoop* loop, OrNull<void*> resumePoint);
}
static_assert(offsetof(QElement, dataSpace) == 8 && offsetof(QElement, resumePoint) == 12);

// Most clumps end after they have made one other ready, or call a unit. Nothing but that matters then. Each way ends in one other
// function, so that this one needs no frame.
QElement* NextElement(ThreadLoop* loop, OrNull<void*> resumePoint)
{
    if (!resumePoint)
        return loop->HasReady() ? loop->TakeReady() : loop->Continue(nullptr);
    QElement* const called = loop->TakeCalled(resumePoint);
    return called ? called : loop->Continue(resumePoint);
}

// So that equals that wait in the queue have their turn, too.
inline bool ThreadLoop::HasToGiveWay(const QElement* clump)
{
    const int32_t top = m_runner->system->queue.top;
    return top && (top > clump->dataSpace->lookupPriority + 1 || ++m_hurried > kMostHurried);
}

// Who calls a unit doesn't give way by that, nor who comes back from one.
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
    // The ticker may put it into the queue at any moment, and another thread end its unit: take it before looking at it.
    QElement* ready = m_runner->ready.Exchange(nullptr);
    if (!ready)
        return Continue(nullptr);
    if (!ready->resumePoint || HasToGiveWay(ready)) {
        EnqESystemRunQ(m_runner->system, ready);
        return Continue(nullptr);
    }
    ready->runner = m_runner;
    m_runner->running = ready;
    m_runner->subroutineCaller = nullptr;  // the one before may be in a subroutine that waits
    if (ExecObserverDispatcher::HasObservers()) [[unlikely]]
        SwitchObserved(ready);
    return ready;
}

// Observers hear of it as if it had waited in the queue.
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

// Null: the clump is that of no subroutine. With a context the callers on the way are its own from now on.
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
        // Others change something and then clear the counter. Reading in the other order would miss it.
        std::atomic_thread_fence(std::memory_order_seq_cst);
        if (!m_runner->alive)
            return nullptr;
        if (clump->dataSpace->isSubroutine && !m_runner->subroutineCaller)
            m_runner->subroutineCaller = CallerOfSubroutine(clump, m_runner);
        if (clump->resumePoint)
            break;
        DBG_REPORT(kDWarn, "no pc for current element qe:" << static_cast<const void*>(clump));
    }
    Enter(clump);
    return clump;
}

void ThreadLoop::Enter(QElement* clump)
{
    clump->runner = m_runner;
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

// The start-up thread goes to its events when there are any, and looks now and then only.
bool ThreadLoop::HasEvents()
{
    if (!m_runner->OnUISystem() || CDMgrGetRegister() != 0)
        return false;
    if (Component<IJQManager>::Get().WEventAvail())
        return true;
    CDMgrSetRegister(GetExecSlice());
    return false;
}

// What the start-up thread does next may be to wait for the clump: nobody would go on with one that is in hand here.
void ThreadLoop::PutBack(QElement*& clump)
{
    if (m_runner->OnUISystem() && clump)
        Requeue(std::exchange(clump, nullptr));
}

// A subroutine is above all others there. Who takes it on finds its callers by it.
void ThreadLoop::Requeue(QElement* clump)
{
    m_runner->othersFirst = IsShared() && clump->dataSpace->isSubroutine;
    m_runner->running = m_runner->subroutineCaller = nullptr;
    EnqESystemRunQ(m_runner->system, clump);
}

void ThreadLoop::EndSlice(QElement*& clump)
{
    const bool hasToPump = m_wait && (!m_runner->slice || HasEvents());  // a slice ends only for others of the system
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
        m_runner->running = nullptr;  // callbacks ask what runs
    if (isPending || !m_runner->OnUISystem())  // what occurs only now waits for the next look
        FireESystemOccurrences(m_runner);
}

// What runs instead of the clump, which may be itself.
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
        Requeue(clump);  // what it waits for may have been put back, too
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
    // Not the one that was entered, perhaps: clumps run others inline. When it is done, the context names it until it
    // names another, so that a unit with work left never looks idle.
    QElement* clump = nullptr;
    if (resumePoint && (clump = m_runner->running))
        clump->resumePoint = resumePoint;
    else if (m_runner->OnUISystem())
        m_runner->running = nullptr;  // the start-up thread may close its unit from here, and would wait for itself
    if (QEFinished(m_runner->synchronous))
        m_runner->alive = 0;
    if (clump)
        TellObservers(&IExecutionObserver::SuspendExecutionAndSync, m_runner, clump);
    else
        m_runner->subroutineCaller = nullptr;  // a subroutine may wait for the main thread at its end
    const bool leave = !m_wait && HasEvents();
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
    // What waits for one clump, or takes some only, has to see each of them.
    runner->keepsReady = wait && !runner->OnUISystem() && !runner->synchronous && !runner->filter;
    // While the start-up thread is in here, nobody has to call it.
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

bool IsStopped(const QElement& clump) { return __atomic_load_n(&StoppedFor(const_cast<QElement&>(clump)).isBeingStopped, __ATOMIC_RELAXED) == 1; }

bool IsCurrentClumpStopped()
{
    const QElement* const clump = GetCurrentQElement();
    return clump && IsStopped(*clump);
}

int32_t TakePauseWord(EContext* runner, Bool32 keep)
{
    return keep ? runner->pauseWord : std::exchange(runner->pauseWord, 0);
}
