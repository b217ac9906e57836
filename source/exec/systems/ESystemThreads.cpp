// The contexts and threads of the execution systems.
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/signals/Occurrence.h"
#include "core/threads/ThMutex.h"
#include "exec/systems/ESystemTable.h"
#include "exec/systems/ExecThreadLoop.h"
#include <algorithm>
#include <cstdio>

constexpr uint32_t kEndingPollMs = 10;
constexpr int32_t kMostThreads = kMaxThreads / 4;  // the most threads of one system, so that a wrong setting can't use up all memory

static std::unique_ptr<EContext> NewEContext(PrEQ* system, ThPriority level)
{
    auto context = std::make_unique<EContext>();
    OrThrow(ThEventCreate(&context->event, 0, 0));
    context->system = system;
    context->index = system->index;
    context->systemClass = ESystemClass(system->index);
    context->threadLevel = level;
    return context;
}

void PrEQ::GrowTo(int32_t count, ThPriority level)
{
    count = std::min(count, kMostThreads);
    if (count <= m_count)
        return;
    while (m_made.size() < size_t(count))
        m_made.push_back(NewEContext(this, level));
    auto table = std::make_unique<EContext*[]>(count);
    std::transform(m_made.begin(), m_made.begin() + count, table.get(), [](auto& context) { return context.get(); });
    m_tables.push_back(std::move(table));
    m_contexts = m_tables.back().get();
    std::atomic_thread_fence(std::memory_order_release);
    m_count = count;
}

PrEQ* NewESystem(ESystemIndex index, ThPriority level, int32_t threadCount)
{
    auto system = std::make_unique<PrEQ>();
    system->index = index;
    system->GrowTo(threadCount, level);
    return system.release();
}

// Puts the thread into its system's occurrence group. The system's threads share what occurs, so the first free one
// runs the callbacks.
static void LeadOccurrenceGroup(EContext* runner, ThThread thread)
{
    runner->occurrenceGroup = thread->index;
    (void)LinkThreadGroup(thread->index, thread->index);  // both calls can fail only for a thread that isn't registered
    (void)SetThreadGroupProc(thread->index, ExecSignalProc, runner->system);
}

static int32_t ExecWrapper(void* arg)
{
    auto runner = static_cast<EContext*>(arg);
    ThThread thread = ThThreadGetCurrent();
    ThThreadSetUserData(thread, runner, kEContextTag);
    (void)ThThreadSetPriority(thread, runner->threadLevel);
    if (runner == runner->system->Contexts()[0])
        LeadOccurrenceGroup(runner, thread);
    else
        (void)LinkThreadGroup(thread->index, runner->occurrenceGroup);
    ExecThreadLoop(runner, true);
    std::atomic_thread_fence(std::memory_order_release);
    runner->started = 0;
    return 0;
}

static MgErr StartThread(EContext* runner, const EContext* leader, int32_t position)
{
    if (runner->thread || !runner->started.Replace(0, 1))
        return kNoErr;
    runner->alive = 1;
    if (runner != leader)
        runner->occurrenceGroup = ThThreadGetIndex(leader->thread);
    char name[64];
    snprintf(name, sizeof name, "Quormex Execution System %d Thread %d", int(runner->index), int(position));
    ThThread thread;
    if (MgErr err = ThThreadCreate(&thread, ExecWrapper, runner, name)) {
        runner->started = 0;
        return err;
    }
    runner->thread = thread;
    runner->task = thread->sysThread;
    runner->ownsThread = true;
    return kNoErr;
}

MgErr StartESystemThreads(ESystemIndex index)
{
    if (!IsESystem(index))
        return kArgErr;
    std::span<EContext* const> contexts = GetESystem(index)->Contexts();
    for (size_t i = 0; i < contexts.size(); i++)
        if (MgErr err = StartThread(contexts[i], contexts[0], int32_t(i)))
            return err;
    return kNoErr;
}

// Adds a thread to stand in for a waiting one. Call with gExtraESystemRights locked. If this fails for lack of
// memory, the waiting thread isn't replaced, and goes on with the clumps that it finds.
static bool AddStandIn(PrEQ* system, const EContext* waiting)
{
    std::span<EContext* const> contexts = system->Contexts();
    if (contexts.back()->standIn <= system->standIns) {  // otherwise the context is left from the last time, when no thread could be made
        if (CodeOf([&] { system->GrowTo(int32_t(contexts.size()) + 1, waiting->threadLevel); }) || system->Contexts().size() == contexts.size())
            return false;
        contexts = system->Contexts();
        contexts.back()->standIn = system->standIns + 1;
    }
    system->lacksThreads = StartThread(contexts.back(), contexts[0], int32_t(contexts.size()) - 1) != kNoErr;
    if (system->lacksThreads)
        return false;
    const std::lock_guard lock(system->lock);
    system->standIns++;
    return true;
}

static bool HasStandIns(const EContext* runner) { return !runner->OnUISystem() && runner->systemClass != kExtraESystemClass; }

// Returns the stand-in with that number if it may run again. Null if it is idle and nothing has been queued since it
// had to rest.
static EContext* RestingStandIn(const PrEQ* system, int32_t number)
{
    const auto contexts = system->Contexts();
    const auto found = std::ranges::find(contexts, number, &EContext::standIn);
    return found == contexts.end() || ((*found)->isIdle && !system->queue.Top()) ? nullptr : *found;
}

void BeginRunInsideOfClump(EContext* runner)
{
    if (!HasStandIns(runner))
        return;
    PrEQ* const system = runner->system;
    int32_t number;
    EContext* resting;
    {
        const std::lock_guard lock(system->lock);
        number = system->calling = system->calling + 1;
        resting = RestingStandIn(system, number);
        runner->isReplaced = number <= system->standIns;
    }
    if (resting)
        ThEventSignal(resting->event);
    if (runner->isReplaced)
        return;
    const ThMutexHolder rights(gExtraESystemRights);
    while (number > system->standIns && AddStandIn(system, runner)) {
    }
    runner->isReplaced = number <= system->standIns;
}

void EndRunInsideOfClump(EContext* runner)
{
    if (!HasStandIns(runner))
        return;
    runner->isReplaced = false;
    const std::lock_guard lock(runner->system->lock);
    runner->system->calling = runner->system->calling - 1;
}

EContext* BindThreadToESystem(PrEQ* system, ThThread thread, bool ownsThread)
{
    EContext* runner = system->Contexts()[0];
    runner->thread = thread;
    runner->task = thread->sysThread;
    runner->ownsThread = ownsThread;
    runner->alive = 1;
    runner->threadLevel = ThThreadGetPriority(thread);
    ThThreadSetUserData(thread, runner, kEContextTag);
    LeadOccurrenceGroup(runner, thread);
    return runner;
}

static void AskToEnd(EContext* runner)
{
    runner->alive = 0;
    runner->Interrupt();
    if (runner->threadLevel <= kThBackground)
        (void)ThThreadSetPriority(runner->thread, kThNormal);  // with a lower priority it might never reach the end of its loop
    ThEventSignal(runner->event);
}

static void WaitForEnd(EContext* runner, const char* report)
{
    DBG_REPORT(kDPrintf, report << static_cast<const void*>(runner->thread));
    for (int32_t tries = 1; runner->started; tries++) {
        DBG_REPORT(kDPrintf, "  FE: set event " << tries);
        AskToEnd(runner);
        ThSleep(kEndingPollMs);
    }
    std::atomic_thread_fence(std::memory_order_acquire);
}

static void LetThreadGo(EContext* runner)
{
    ThThread thread = runner->thread.Exchange(nullptr);
    if (runner->ownsThread) {
        (void)LinkThreadGroup(thread->index, thread->index);  // unlinks it, because the next thread with this index has another purpose
        ThThreadDestroy(thread);
    } else if (!SysThreadHasEnded(runner->task)) {
        ThThreadSetUserData(thread, nullptr, 0);
    }
    runner->ownsThread = false;
}

void EndESystemThreads(PrEQ* system, const char* report)
{
    std::span<EContext* const> contexts = system->Contexts();
    if (!contexts[0]->thread)
        return;
    for (EContext* runner : contexts)
        if (runner->started)
            AskToEnd(runner);
    for (EContext* runner : contexts)
        if (runner->started)
            WaitForEnd(runner, report);
    (void)RemoveThreadGroupProc(contexts[0]->occurrenceGroup, system);  // the index comes from the registry itself
    for (EContext* runner : contexts)
        if (runner->thread)
            LetThreadGo(runner);
}
