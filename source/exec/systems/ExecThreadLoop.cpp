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
    ThreadLoop(EContext* context, int32_t wait);
    ~ThreadLoop();
    QElement* Start(QElement* element);        // prepares its run, or that of the next one; null: the loop ends
    [[gnu::noinline]] QElement* Continue(void* resumePoint);  // what runs after the clump that has just returned
    QElement* TakeReady();

private:
    QElement* TakeQueued();
    void Enter(QElement* element);
    [[gnu::noinline]] void SwitchObserved(QElement* element);
    bool HasEvents();
    void EndSlice(QElement*& element);
    void PutBack(QElement*& element);
    void Requeue(QElement* element);
    void FireOccurrences(QElement*& element);
    QElement* GiveWay(QElement* element);
    // What the start-up thread waits for in the middle of an event may be any of its elements, and nobody else runs them.
    bool IsShared() const { return m_context->OnUISystem() && (m_wait || m_context->isAwaited); }

    EContext* const m_context;
    const int32_t m_wait;
    const int32_t m_keptReady;
    int32_t m_token = -1;   // of the element's suspension, for observers
    int32_t m_hurried = 0;  // elements that overtook equals in the queue
};

}  // namespace

extern "C" {
// Enters the element's code, then that of whatever NextElement names, until it names none.
void RunClumps(ThreadLoop* loop, QElement* first);
QElement* NextElement(ThreadLoop* loop, void* resumePoint);
}
static_assert(offsetof(EContext, slice) == 24 && offsetof(QElement, dataSpace) == 8 && offsetof(QElement, resumePoint) == 12);

// Most clumps end after they have made one other ready. Nothing but that one matters then.
QElement* NextElement(ThreadLoop* loop, void* resumePoint)
{
    QElement* ready = resumePoint ? nullptr : loop->TakeReady();
    return ready ? ready : loop->Continue(resumePoint);
}

inline QElement* ThreadLoop::TakeReady()
{
    if (!m_context->ready || !m_context->slice)
        return nullptr;
    // The ticker may put it into the queue at any moment, and another thread end its unit: take it before looking at it.
    QElement* ready = m_context->ready.Exchange(nullptr);
    if (!ready)
        return nullptr;
    const int32_t top = m_context->system->queue.top;
    if (!ready->resumePoint || (top && (top > ready->dataSpace->lookupPriority + 1 || ++m_hurried > kMostHurried))) {
        EnqESystemRunQ(m_context->system, ready);
        return nullptr;
    }
    ready->context = m_context;
    m_context->running = ready;
    m_context->subroutineCaller = nullptr;  // the one before may be in a subroutine that waits
    if (ExecObserverDispatcher::HasObservers()) [[unlikely]]
        SwitchObserved(ready);
    return ready;
}

// Observers hear of it as if it had waited in the queue.
void ThreadLoop::SwitchObserved(QElement* element)
{
    TellObservers(&IExecutionObserver::EnqueuedElement, element);
    TellObservers(&IExecutionObserver::SuspendElement, m_token);
    Enter(element);
}

QElement* ThreadLoop::TakeQueued()
{
    TellObservers(&IExecutionObserver::TurnOffProfiling, m_context);
    QElement* element = DeqExecQ(m_context->system, m_wait, m_context);
    if (element && m_wait && element->state == kQESubroutineBusy)
        ThSleep(kBusyRetryMs);
    return element;
}

// Null: the element is that of no subroutine. With a context the callers on the way are its own from now on.
static QElement* CallerOfSubroutine(QElement* element, EContext* context = nullptr)
{
    QElement* caller = nullptr;
    while (element->dataSpace && element == &element->dataSpace->entry.callee && element->dataSpace->isSubroutine && element->dataSpace->entry.caller) {
        caller = element = element->dataSpace->entry.caller;
        if (context)
            caller->context = context;
    }
    return caller;
}

QElement* ThreadLoop::Start(QElement* element)
{
    m_hurried = 0;
    for (;; element = nullptr) {
        if (!element)
            element = TakeQueued();
        m_context->running = element;
        if (!element)
            return nullptr;
        m_context->slice = 1;
        // Others change something and then clear the counter. Reading in the other order would miss it.
        std::atomic_thread_fence(std::memory_order_seq_cst);
        if (!m_context->alive)
            return nullptr;
        if (element->dataSpace->isSubroutine && !m_context->subroutineCaller)
            m_context->subroutineCaller = CallerOfSubroutine(element, m_context);
        if (element->resumePoint)
            break;
        DBG_REPORT(kDWarn, "no pc for current element qe:" << static_cast<const void*>(element));
    }
    Enter(element);
    return element;
}

void ThreadLoop::Enter(QElement* element)
{
    element->context = m_context;
    m_token = -1;
    TellObservers(&IExecutionObserver::PrepareToSuspendElement, element, &m_token);
    if (IExecutionObserver* const observer = ExecObserverDispatcher::Listener()) {
        observer->SyncronizeState(IExecutionObserver::kBeforeClump, m_context, element);
        observer->ResumeExecution(m_context, element);
    } else {
        m_context->profiling = 0;
    }
    m_context->inCode = m_context->resetAware ? kInCodeAwareOfReset : kInCode;
}

// The start-up thread goes to its events when there are any, and looks now and then only.
bool ThreadLoop::HasEvents()
{
    if (!m_context->OnUISystem() || CDMgrGetRegister() != 0)
        return false;
    if (Component<IJQManager>::Get().WEventAvail())
        return true;
    CDMgrSetRegister(GetExecSlice());
    return false;
}

// What the start-up thread does next may be to wait for the element: nobody would go on with one that is in hand here.
void ThreadLoop::PutBack(QElement*& element)
{
    if (m_context->OnUISystem() && element)
        Requeue(std::exchange(element, nullptr));
}

// A subroutine is above all others there. Who takes it on finds its callers by it.
void ThreadLoop::Requeue(QElement* element)
{
    m_context->othersFirst = IsShared() && element->dataSpace->isSubroutine;
    m_context->running = m_context->subroutineCaller = nullptr;
    EnqESystemRunQ(m_context->system, element);
}

void ThreadLoop::EndSlice(QElement*& element)
{
    const bool hasToPump = m_wait && (!m_context->slice || HasEvents());  // a slice ends only for others of the system
    if (!hasToPump)
        return;
    PutBack(element);
    ThMsgPump(m_context->pauseWord);
}

void ThreadLoop::FireOccurrences(QElement*& element)
{
    const bool isPending = OccurrencesPending(m_context->occurrenceGroup);
    if (isPending)
        PutBack(element);
    if (isPending && !element)
        m_context->running = nullptr;  // callbacks ask what runs
    if (isPending || !m_context->OnUISystem())  // what occurs only now waits for the next look
        FireESystemOccurrences(m_context);
}

// What runs instead of the element, which may be itself.
QElement* ThreadLoop::GiveWay(QElement* element)
{
    if (HasToRest(m_context) && m_context->system->queue.Top()) {
        Requeue(element);
        return nullptr;
    }
    const bool asksAgain = element->state == kQESubroutineBusy;
    if (asksAgain)
        ThSleep(kBusyRetryMs);
    if (m_context->subroutineCaller && !((asksAgain || IsShared()) && m_context->system->queue.Top()))
        return element;
    if (m_context->subroutineCaller) {
        Requeue(element);  // what it waits for may have been put back, too
        return nullptr;
    }
    TellObservers(&IExecutionObserver::EnqueuedElement, element);
    return YieldExecQ(m_context->system, element, m_context);
}

QElement* ThreadLoop::Continue(void* resumePoint)
{
    m_context->inCode = kOutsideCode;
    ReleaseReadyElement(m_context);
    // Not the one that was entered, perhaps: clumps run others inline. When it is done, the context names it until it
    // names another, so that a unit with work left never looks idle.
    QElement* element = nullptr;
    if (resumePoint && (element = m_context->running))
        element->resumePoint = resumePoint;
    else if (m_context->OnUISystem())
        m_context->running = nullptr;  // the start-up thread may close its unit from here, and would wait for itself
    if (QEFinished(m_context->synchronous))
        m_context->alive = 0;
    if (element)
        TellObservers(&IExecutionObserver::SuspendExecutionAndSync, m_context, element);
    else
        m_context->subroutineCaller = nullptr;  // a subroutine may wait for the main thread at its end
    const bool leave = !m_wait && HasEvents();
    EndSlice(element);
    FireOccurrences(element);
    if (leave || !m_context->alive) {
        m_context->running = element;
        TellObservers(&IExecutionObserver::SuspendElement, m_token);
        return nullptr;
    }
    if (element)
        element = GiveWay(element);
    TellObservers(&IExecutionObserver::SuspendElement, m_token);
    return Start(element);
}

static void SetUIAway(PrEQ* system, bool away)
{
    std::lock_guard lock(system->lock);
    system->isUIAway = away;
}

ThreadLoop::ThreadLoop(EContext* context, int32_t wait) : m_context(context), m_wait(wait), m_keptReady(context->keepsReady)
{
    ReleaseReadyElement(context);
    // What waits for one element, or takes some only, has to see each of them.
    context->keepsReady = wait && !context->OnUISystem() && !context->synchronous && !context->filter;
    // While the start-up thread is in here, nobody has to call it.
    if (context->OnUISystem() && !context->synchronous)
        SetUIAway(context->system, false);
}

ThreadLoop::~ThreadLoop()
{
    PrEQ* system = m_context->system;
    ReleaseReadyElement(m_context);
    m_context->keepsReady = m_keptReady;
    if (m_context->running)
        Requeue(m_context->running);
    m_context->slice = 0;
    if (!m_context->OnUISystem())
        return;
    if (!m_context->synchronous)
        SetUIAway(system, true);
    const bool occurred = !m_context->running && OccurrencesPending(m_context->occurrenceGroup);
    if (system->wakeHook && (system->queue.count || occurred))
        system->wakeHook();
}

int32_t ExecThreadLoop(EContext* context, int32_t wait)
{
    ThreadLoop loop(context, wait);
    if (context->OnUISystem())
        ProcessResetDataSpaces();
    FireESystemOccurrences(context);
    if (QElement* first = loop.Start(context->running))
        RunClumps(&loop, first);
    return 0;
}

QElement* GetCurrentQElement()
{
    const EContext* context = GetCurrentECTX();
    return context ? context->running.Get() : nullptr;
}

QElement& StoppedFor(QElement& element)
{
    QElement* const caller = CallerOfSubroutine(&element);
    return caller ? *caller : element;
}

bool IsStopped(const QElement& clump) { return __atomic_load_n(&StoppedFor(const_cast<QElement&>(clump)).isBeingStopped, __ATOMIC_RELAXED) == 1; }

bool IsCurrentClumpStopped()
{
    const QElement* const clump = GetCurrentQElement();
    return clump && IsStopped(*clump);
}

int32_t TakePauseWord(EContext* context, int32_t keep)
{
    return keep ? context->pauseWord : std::exchange(context->pauseWord, 0);
}
