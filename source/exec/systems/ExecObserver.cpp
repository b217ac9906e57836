#include "exec/systems/ExecObserver.h"
#include "core/DebugStream.h"
#include "exec/systems/ESystem.h"
#include <algorithm>
#include <utility>

constinit ExecObserverDispatcher ExecObserverDispatcher::s_instance;
constinit std::atomic<IExecutionObserver*> ExecObserverDispatcher::s_listener;

MgErr ExecObserverDispatcher::Init(int32_t capacity)
{
    if (m_lock)
        return kArgErr;
    if (capacity > kMaxObservers)
        return kMemErr;
    m_capacity = capacity;
    return ThMutexCreate(&m_lock, "ExecObserverDispatcher");
}

void ExecObserverDispatcher::Uninit()
{
    std::ranges::fill(m_observers, nullptr);
    s_listener = nullptr;
    ThMutexDestroy(std::exchange(m_lock, nullptr));
}

// Replaces `old` by `observer` in the first place that holds it. Hooks read the places without the lock. The scheduler's
// loop notices the change; clumps that call subroutines all the time would otherwise not return to it.
MgErr ExecObserverDispatcher::Replace(OrNull<IExecutionObserver*> old, OrNull<IExecutionObserver*> observer, MgErr errWithout)
{
    if (!m_lock)
        return kFailureErr;
    ThMutexHolder lock(m_lock);
    auto end = m_observers + m_capacity;
    auto place = std::find(m_observers, end, old);
    if (place == end)
        return errWithout;
    *place = observer;
    s_listener = FindListener();
    RequestResetBreakOut();
    return kNoErr;
}

IExecutionObserver* ExecObserverDispatcher::FindListener()
{
    IExecutionObserver* only = nullptr;
    for (IExecutionObserver* const observer : m_observers) {
        if (only && observer)
            return this;
        only = only ? only : observer;
    }
    return only;
}

MgErr ExecObserverDispatcher::AttachObserver(IExecutionObserver* observer)
{
    if (observer)
        return Replace(nullptr, observer, kMemErr);
    DBG_REPORT(kDWarnInternal, "Adding a Null ExecutionObserver is incorrect.");
    return kArgErr;
}

MgErr ExecObserverDispatcher::DetachObserver(IExecutionObserver* observer)
{
    if (observer)
        return Replace(observer, nullptr, kArgErr);
    DBG_REPORT(kDWarnInternal, "Deleting a Null ExecutionObserver is incorrect.");
    return kArgErr;
}

// Each hook calls every observer, in the order of their places. An observer is reached only through its pointer, so
// its contents are visible without a fence, which would take longer than most hooks.
#define HOOK(name, params, args)                                                 \
    void ExecObserverDispatcher::name params                                     \
    {                                                                            \
        for (int32_t i = 0; i < m_capacity; i++)                                 \
            if (auto* observer = m_observers[i].load(std::memory_order_relaxed)) \
                observer->name args;                                             \
    }

HOOK(SubKQEntrance, (EContext* runner, QElement* caller, QElement* callee, int32_t word), (runner, caller, callee, word))
HOOK(SubKQEntranceFromExit, (EContext* runner, KQEntryRec* entry, OrNull<QElement*> unused, QElement* caller, OrNull<QElement*> running), (runner, entry, unused, caller, running))
HOOK(EnqueuedElement, (QElement* clump), (clump))
HOOK(SuspendElement, (int32_t tokenOrNone), (tokenOrNone))
HOOK(PrepareToSuspendElement, (QElement* clump, int32_t* token), (clump, token))
HOOK(SuspendExecution, (QElement* clump), (clump))
HOOK(SuspendExecution, (OrNull<EContext*> runner, QElement* clump), (runner, clump))
HOOK(SuspendExecutionAndSync, (EContext* runner, QElement* clump), (runner, clump))
HOOK(ResumeExecution, (QElement* clump), (clump))
HOOK(ResumeExecution, (OrNull<EContext*> runner, QElement* clump), (runner, clump))
HOOK(KQExit, (EContext* runner, QElement* clump, KQEntryRec* entry, DSHeader* header), (runner, clump, entry, header))
HOOK(SyncronizeState, (SyncronizeExtent extent, EContext* runner, QElement* clump), (extent, runner, clump))
HOOK(NormalKQInit, (DSHeader* header), (header))
HOOK(NormalKQDispose, (DSHeader* header), (header))
HOOK(ErrorIO, (OrNull<DSHeader*> header, int32_t code, int32_t nodeOrNone), (header, code, nodeOrNone))
HOOK(TraceGo, (QElement* clump, DSHeader* header), (clump, header))
HOOK(TraceFinish, (QElement* clump, DSHeader* header), (clump, header))
HOOK(CallChainIDUpdate, (EContext* runner, QElement* clump, DSHeader* header, int32_t idOrNone), (runner, clump, header, idOrNone))
HOOK(StartGlobalAccess, (OrNull<QElement*> clump, OrNull<GlobProfRec*> record), (clump, record))
HOOK(StopGlobalAccess, (OrNull<QElement*> clump, OrNull<GlobProfRec*> record), (clump, record))
HOOK(StartGlobalAccessWithData, (OrNull<QElement*> clump, OrNull<GlobProfRec*> record, DSHeader* header, OrNull<const uint8_t*> data, OrNull<FPDCOInfoTableEntry*> entry),
     (clump, record, header, data, entry))
HOOK(TurnOffProfiling, (EContext* runner), (runner))
HOOK(SuspendProfiling, (QElement* clump), (clump))
HOOK(ResumeProfiling, (QElement* clump), (clump))
#undef HOOK
