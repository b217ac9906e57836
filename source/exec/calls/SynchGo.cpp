#include "exec/calls/SynchGo.h"
#include "components/IAppServerExec.h"
#include "context/JQContext.h"
#include "context/ContextApi.h"
#include "core/DebugStream.h"
#include "core/Temporarily.h"
#include "core/threads/Lock.h"
#include "core/threads/ThMutex.h"
#include "core/times/Clock.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/systems/BackgroundExec.h"
#include "exec/systems/ESystem.h"
#include "exec/systems/ExecThreadLoop.h"
#include "platform/Tasks.h"
#include <cfenv>
#include <optional>

QElement* GoDS(DataSpace* dataSpace, int32_t priority, bool enqueue)
{
    DSHeader* const header = dataSpace->Header();
    QElement* const go = &header->goElement;
    go->queuedLevel = priority;
    go->link = nullptr;
    {
        const ThMutexHolder holder(header->entry.rights);
        go->state = kQEStartedByGo;
        go->isBeingStopped = 0;
    }
    go->paramTable = header->paramTable;
    go->shortCount = 0;
    CodeGoMsg(dataSpace);
    if (enqueue)
        EnQRunQ(go);
    return go;
}

namespace {

class BorrowedContext;
constinit Lock<"synchronous runs"> gRunsLock;
BorrowedContext* gRuns;  // all runs, the latest first

// Holds what a synchronous run changes in the calling thread's context, and restores it after the run.
class BorrowedContext {
public:
    BorrowedContext(EContext* runner, QElement* clump, uint32_t filter)
        : m_clump(clump), m_runner(runner), m_outer(runner->synchronous), m_caller(runner->subroutineCaller), m_running(runner->running),
          m_nested(runner->nested), m_started(runner->started), m_alive(runner->alive), m_filter(runner->filter)
    {
        if (runner->OnUISystem()) {
            m_inExec = SetInExec(1);
            m_setAside.emplace(m_running);
        }
        if (m_running && !m_outer)
            BeginRunInsideOfClump(runner);
        runner->subroutineCaller = nullptr;
        runner->nested = nullptr;
        runner->running = clump;
        runner->synchronous = clump;
        runner->filter = filter;
        runner->started = 1;
        runner->alive = 1;
        const std::lock_guard hold(gRunsLock);
        m_next = std::exchange(gRuns, this);
    }
    ~BorrowedContext()
    {
        while (!TryLeave())
            ThSleep(1);
        if (m_runner->OnUISystem())
            SetInExec(m_inExec);
        m_runner->running = m_running;
        m_runner->subroutineCaller = m_caller;
        m_runner->nested = m_nested;
        m_runner->synchronous = m_outer;
        m_runner->filter = m_runner->OnUISystem() && gExecFiltering ? m_filter : 0;
        if (m_running && !m_outer)
            EndRunInsideOfClump(m_runner);
        GiveBackLife();
        std::atomic_thread_fence(std::memory_order_release);  // from here on the engine's shutdown may free the context
        m_runner->started = m_started;
    }
    BorrowedContext(const BorrowedContext&) = delete;
    BorrowedContext& operator=(const BorrowedContext&) = delete;

    // Stops the calls of clumps that are being stopped.
    static void StopThoseOfStoppedClumps()
    {
        static uint32_t look;
        look++;
        while (BorrowedContext* const run = HoldOneToStop(look)) {
            ContextResetDataSpace(run->m_clump->dataSpace->owner, 0);
            const std::lock_guard hold(gRunsLock);
            run->m_isHeld = false;
        }
    }

private:
    // Returns whether a stopped clump's call may still run on. A unit called by an event belongs to the clump that
    // waits for that event, so it gets a second to end by itself.
    static bool MayGoOn(const QElement& clump, uint32_t stoppedFor)
    {
        constexpr uint32_t kLong = 1000;
        const KQParamTable* const call = clump.dataSpace->paramTable;
        return call && call->flags & kCallRunsUnstepped && stoppedFor < kLong;
    }
    bool HasToStop(uint32_t look)
    {
        if (!m_running || !IsStopped(*m_running) || IsStopped(*m_clump) || std::exchange(m_look, look) == look)
            return false;
        if (!std::exchange(m_isCallerStopped, true))
            m_stopped = MilliSecs();
        return !MayGoOn(*m_clump, MilliSecs() - m_stopped);
    }
    // Finds a run to stop, and holds it. A held run isn't deleted: otherwise another call could have its data space
    // by the time it is stopped.
    static BorrowedContext* HoldOneToStop(uint32_t look)
    {
        const std::lock_guard hold(gRunsLock);
        BorrowedContext* run = gRuns;
        while (run && !run->HasToStop(look))
            run = run->m_next;
        if (run)
            run->m_isHeld = true;
        return run;
    }
    bool TryLeave() const
    {
        const std::lock_guard hold(gRunsLock);
        if (m_isHeld)
            return false;
        BorrowedContext** link = &gRuns;
        while (*link != this)
            link = &(*link)->m_next;
        *link = m_next;
        return true;
    }
    // Restores the context's `alive`. If the outer run has finished meanwhile, it is told to end, too.
    void GiveBackLife()
    {
        const bool outerIsDone = QEFinished(m_outer);
        m_runner->alive = m_outer ? !outerIsDone : m_alive;
        if (outerIsDone)
            SignalESystemThreads(m_runner->system, true);
    }

    BorrowedContext* m_next = nullptr;
    const QElement* const m_clump;
    EContext* m_runner;
    QElement* m_outer;
    QElement* m_caller;
    QElement* m_running;
    QElement* m_nested;
    uint32_t m_started;
    uint32_t m_alive;
    uint32_t m_filter;
    int32_t m_inExec = 0;
    std::optional<SetAside> m_setAside;
    bool m_isHeld = false;           // this and the next two are for the thread that stops the run, and guarded by the lock
    bool m_isCallerStopped = false;
    uint32_t m_stopped = 0;          // time when its clump was first seen stopped
    uint32_t m_look = 0;
};

// Sets how numbers are rounded and written for the time of a call. An outside library that calls a unit may have
// changed that for itself.
class UsualNumbers {
public:
    UsualNumbers()
    {
        UsePlainLocale();
        std::fesetenv(FE_DFL_ENV);
    }

private:
    const OutsideCall m_goesOn;  // restores the library's own settings afterwards
};

uint32_t FilterFor(const EContext* runner, const DSHeader* header)
{
    const bool filters = runner->OnUISystem() && gExecFiltering && header->filter != runner->filter;
    return filters ? header->filter : 0;
}

}  // namespace

void StopCallsOfStoppedClumps()
{
    static bool isStopping;  // stopping a call can lead back into this function
    if (isStopping)
        return;
    const Temporarily stopping(&isStopping, true);
    BorrowedContext::StopThoseOfStoppedClumps();
}

bool SynchGo(EContext* runner, DSHeader* header, SynchGoElement which)
{
    IAppServerExec& server = Component<IAppServerExec>::Get();
    QElement* const clump = which == kSynchGoCall ? &header->goElement : &header->invariantElement;
    if (runner->synchronous == clump)
        DBG_REPORT(kDWarnInternal, "recursively calling synchgo on the same qe");
    if (which == kSynchGoCall && !header->proxyCallerRef) {
        DBG_REPORT(kDWarn, "NULL ar, You must call SynchGo on a ProxyCaller");
        return false;
    }
    header->systemIndex = runner->index;
    if (which == kSynchGoCall) {
        server.ProxyCallerAsyncRef_SetInSyncGo(header->proxyCallerRef, true);
        GoDS(header->owner, ExecUnits().KQPriority(header->unit), 0);
    }
    {
        const BorrowedContext borrowed(runner, clump, FilterFor(runner, header));
        const UsualNumbers numbers;
        ExecThreadLoop(runner, true);
    }
    if (which == kSynchGoCall)
        server.ProxyCallerAsyncRef_SetInSyncGo(header->proxyCallerRef, false);
    return true;
}
