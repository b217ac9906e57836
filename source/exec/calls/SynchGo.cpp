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

QElement* GoDS(DataSpace* dataSpace, int32_t priority, int32_t enqueue)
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
BorrowedContext* gRuns;  // all, the latest first

// What a run to the end changes in the calling thread's context, until it is over.
class BorrowedContext {
public:
    BorrowedContext(EContext* context, QElement* element, uint32_t filter)
        : m_element(element), m_context(context), m_outer(context->synchronous), m_caller(context->subroutineCaller), m_running(context->running),
          m_nested(context->nested), m_started(context->started), m_alive(context->alive), m_filter(context->filter)
    {
        if (context->OnUISystem()) {
            m_inExec = SetInExec(1);
            m_setAside.emplace(m_running);
        }
        if (m_running && !m_outer)
            BeginRunInsideOfClump(context);
        context->subroutineCaller = nullptr;
        context->nested = nullptr;
        context->running = element;
        context->synchronous = element;
        context->filter = filter;
        context->started = 1;
        context->alive = 1;
        const std::lock_guard hold(gRunsLock);
        m_next = std::exchange(gRuns, this);
    }
    ~BorrowedContext()
    {
        while (!TryLeave())
            ThSleep(1);
        if (m_context->OnUISystem())
            SetInExec(m_inExec);
        m_context->running = m_running;
        m_context->subroutineCaller = m_caller;
        m_context->nested = m_nested;
        m_context->synchronous = m_outer;
        m_context->filter = m_context->OnUISystem() && gExecFiltering ? m_filter : 0;
        if (m_running && !m_outer)
            EndRunInsideOfClump(m_context);
        GiveBackLife();
        std::atomic_thread_fence(std::memory_order_release);  // from here on the engine's end may free the context
        m_context->started = m_started;
    }
    BorrowedContext(const BorrowedContext&) = delete;
    BorrowedContext& operator=(const BorrowedContext&) = delete;

    // Calls of clumps that are being stopped have to end, too.
    static void StopThoseOfStoppedClumps()
    {
        static uint32_t look;
        look++;
        while (BorrowedContext* const run = HoldOneToStop(look)) {
            ContextResetDataSpace(run->m_element->dataSpace->owner, 0);
            const std::lock_guard hold(gRunsLock);
            run->m_isHeld = false;
        }
    }

private:
    // What an event has called belongs to who waits for that event: it gets the time to end by itself.
    static bool MayGoOn(const QElement& element, uint32_t stoppedFor)
    {
        constexpr uint32_t kLong = 1000;
        const KQParamTable* const call = element.dataSpace->paramTable;
        return call && call->flags & kCallRunsUnstepped && stoppedFor < kLong;
    }
    bool HasToStop(uint32_t look)
    {
        if (!m_running || !IsStopped(*m_running) || IsStopped(*m_element) || std::exchange(m_look, look) == look)
            return false;
        if (!std::exchange(m_isCallerStopped, true))
            m_stopped = MilliSecs();
        return !MayGoOn(*m_element, MilliSecs() - m_stopped);
    }
    // It stays until it isn't held any more: others could have its data space by then.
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
    // The outer run may have finished meanwhile: then it ends, too.
    void GiveBackLife()
    {
        const bool outerIsDone = QEFinished(m_outer);
        m_context->alive = m_outer ? !outerIsDone : m_alive;
        if (outerIsDone)
            SignalESystemThreads(m_context->system, 1);
    }

    BorrowedContext* m_next = nullptr;
    const QElement* const m_element;
    EContext* m_context;
    QElement* m_outer;
    QElement* m_caller;
    QElement* m_running;
    QElement* m_nested;
    uint32_t m_started;
    uint32_t m_alive;
    uint32_t m_filter;
    int32_t m_inExec = 0;
    std::optional<SetAside> m_setAside;
    bool m_isHeld = false;           // these are for who stops it, under the lock
    bool m_isCallerStopped = false;
    uint32_t m_stopped = 0;          // when that was first seen
    uint32_t m_look = 0;
};

// An outside library that calls a unit may have set for itself how numbers are rounded and written.
class UsualNumbers {
public:
    UsualNumbers()
    {
        UsePlainLocale();
        std::fesetenv(FE_DFL_ENV);
    }

private:
    const OutsideCall m_goesOn;  // it finds again what it has set
};

uint32_t FilterFor(const EContext* context, const DSHeader* header)
{
    const bool filters = context->OnUISystem() && gExecFiltering && header->filter != context->filter;
    return filters ? header->filter : 0;
}

}  // namespace

void StopCallsOfStoppedClumps()
{
    static bool isStopping;  // a stop looks here, too
    if (isStopping)
        return;
    const Temporarily stopping(&isStopping, true);
    BorrowedContext::StopThoseOfStoppedClumps();
}

bool SynchGo(EContext* context, DSHeader* header, SynchGoElement which)
{
    IAppServerExec& server = Component<IAppServerExec>::Get();
    QElement* const element = which == kSynchGoCall ? &header->goElement : &header->invariantElement;
    if (context->synchronous == element)
        DBG_REPORT(kDWarnInternal, "recursively calling synchgo on the same qe");
    if (which == kSynchGoCall && !header->proxyCallerRef) {
        DBG_REPORT(kDWarn, "NULL ar, You must call SynchGo on a ProxyCaller");
        return false;
    }
    header->systemIndex = context->index;
    if (which == kSynchGoCall) {
        server.ProxyCallerAsyncRef_SetInSyncGo(header->proxyCallerRef, true);
        GoDS(header->owner, ExecUnits().KQPriority(header->unit), 0);
    }
    {
        const BorrowedContext borrowed(context, element, FilterFor(context, header));
        const UsualNumbers numbers;
        ExecThreadLoop(context, 1);
    }
    if (which == kSynchGoCall)
        server.ProxyCallerAsyncRef_SetInSyncGo(header->proxyCallerRef, false);
    return true;
}
