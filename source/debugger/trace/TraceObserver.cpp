#include "debugger/trace/TraceObserver.h"
#include "core/DebugStream.h"
#include "debugger/profiler/KQProfiler.h"
#include "debugger/profiler/ProfileRecords.h"
#include "debugger/trace/TracedSpaces.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/panel/DCOCopy.h"
#include "exec/profiling/KQProfile.h"
#include "exec/systems/EContext.h"
#include <atomic>
#include <utility>

int32_t gKQTracingEnabled;

TraceObserver* GetTraceObserver()
{
    static constinit TraceObserver observer;
    return &observer;
}

// -- Attaching

static const char* NameOf(TracingThing thing) { return thing == kProfilerThing ? "Profiler" : "Tracer"; }

MgErr TraceObserver::AttachThingToExec(TracingThing thing)
{
    const std::lock_guard guard(m_lock);
    if (m_isAttached[thing]) {
        DBG_REPORT(kDPrintf, "TraceObserver::AttachThingToExec: Attaching " << NameOf(thing) << " while already attached ");
        return kNoErr;
    }
    const bool isFirst = !m_isAttached[!thing];
    const MgErr err = isFirst ? ExecObserverDispatcher::GetInstance()->AttachObserver(this) : kNoErr;
    if (isFirst)
        DBG_REPORT(kDPrintf, "TraceObserver::AttachThingToExec: Attaching first observer (" << NameOf(thing) << ") to exec. err = " << err);
    else
        DBG_REPORT(kDPrintf, "TraceObserver::AttachThingToExec: Attaching " << NameOf(thing) << " while other is attached");
    m_isAttached[thing] = !err;
    return err;
}

MgErr TraceObserver::DetachThingFromExec(TracingThing thing)
{
    const std::lock_guard guard(m_lock);
    if (!m_isAttached[thing].exchange(false)) {
        DBG_REPORT(kDPrintf, "TraceObserver::DetachThingFromExec: Detaching " << NameOf(thing) << "while already detached");
        return kArgErr;
    }
    if (m_isAttached[!thing]) {
        DBG_REPORT(kDPrintf, "TraceObserver::DetachThingFromExec: Detaching " << NameOf(thing) << " while other is attached");
        return kNoErr;
    }
    const MgErr err = ExecObserverDispatcher::GetInstance()->DetachObserver(this);
    DBG_REPORT(kDPrintf, "TraceObserver::DetachThingFromExec: Detaching last observer (" << NameOf(thing) << ") from exec. err = " << err);
    return err;
}

// -- Which contexts are profiled or traced

static constexpr uint32_t kProfiles = 1, kTraces = 2;

static bool Profiles(OrNull<const EContext*> runner) { return runner && runner->profiling & kProfiles; }
static bool Traces(OrNull<const EContext*> runner) { return runner && runner->profiling & kTraces; }

// When this thread released its last clump. The next clump starts at that time, which saves a reading of the clock. Zero if the thread has
// done something else since.
static thread_local _HRTime tLetGo;

// Ends profiling in one context. After the last one, the event posted here frees the records.
[[gnu::noinline, gnu::cold]] static void EndProfiling(EContext* runner)
{
    runner->profiling = runner->profiling & ~kProfiles;
    PostProfileUpdate();
}

static void LeaveProfiler(EContext* runner)
{
    if (Profiles(runner) && !IsKQProfilingMode1())
        EndProfiling(runner);
}

// The records are freed once the profiler is off and no context is marked as using them. So a context sets its mark first and then checks
// the profiler again. The fence here and the one in AnyEContextObserved make sure that at least one of the two threads sees the other's
// change.
static void JoinProfiler(EContext* runner)
{
    if (Profiles(runner) || !IsKQProfilingMode1())
        return;
    runner->profiling = runner->profiling | kProfiles;
    std::atomic_thread_fence(std::memory_order_seq_cst);
    if (!IsKQProfilingMode1())
        EndProfiling(runner);
}

void TraceObserver::SyncronizeState(SyncronizeExtent extent, EContext* runner, QElement* clump)
{
    if (extent != kBeforeClump && extent != kAfterExit) {
        DBG_REPORT(kDWarn, "SyncronizeState should be passed a SyncronizeExtent!");
        return;
    }
    LeaveProfiler(runner);
    if (extent == kAfterExit)
        tLetGo = {};
    if (extent != kBeforeClump)
        return;
    JoinProfiler(runner);
    runner->profiling = (runner->profiling & ~kTraces) | (gKQTracingEnabled ? kTraces : 0);
}

void TraceObserver::TurnOffProfiling(EContext* runner)
{
    tLetGo = {};
    if (!Profiles(runner))
        return;
    runner->profiling = runner->profiling & ~kProfiles;
    if (IsKQProfilingOff())
        PostProfileUpdate();
}

// -- Clumps

static bool GoesFromClumpToClump(const EContext* runner) { return !runner->OnUISystem() && !runner->synchronous; }

static void StopClock(const EContext* runner, OrNull<const QElement*> clump)
{
    StopKQClock(ClockOf(clump), GoesFromClumpToClump(runner) ? &tLetGo : nullptr);
}

static void StartClock(const QElement* clump)
{
    const _HRTime letGo = std::exchange(tLetGo, {});
    ElementClock* const clock = ClockOf(clump);
    if (clock && clump->index >= kQECallee)  // elements with a lower index prepare the run
        ProfileKQBegin(clump->dataSpace);
    if (clock && letGo.seconds)
        clock->start = letGo;
    else if (clock)
        StopKQClock(nullptr, &clock->start);
}

void TraceObserver::SuspendExecution(QElement* clump) { SuspendExecution(clump->runner, clump); }
void TraceObserver::ResumeExecution(QElement* clump) { ResumeExecution(clump->runner, clump); }

void TraceObserver::SuspendExecution(OrNull<EContext*> runner, QElement* clump)
{
    if (Traces(runner))
        TraceSuspension(clump);
    tLetGo = {};
    if (Profiles(runner))
        SwitchKQClock(clump, nullptr);
}

void TraceObserver::SuspendExecutionAndSync(EContext* runner, QElement* clump)
{
    if (Traces(runner))
        TraceSuspension(clump);
    if (Profiles(runner))
        StopClock(runner, clump);
    LeaveProfiler(runner);
}

void TraceObserver::ResumeExecution(OrNull<EContext*> runner, QElement* clump)
{
    if (Profiles(runner))
        StartClock(clump);
    if (Traces(runner))
        TraceResumption(clump);
}

void TraceObserver::SuspendProfiling(QElement* clump) { SuspendExecution(clump); }
void TraceObserver::ResumeProfiling(QElement* clump) { ResumeExecution(clump); }

// -- Calls

void TraceObserver::SubKQEntrance(EContext* runner, QElement* caller, QElement* callee, int32_t)
{
    if (Profiles(runner)) {
        StopClock(runner, caller);
        if (IsKQProfilingMode1())
            StartClock(callee);
    }
    LeaveProfiler(runner);
    if (Traces(runner)) {
        TraceSuspension(caller);
        TraceResumption(callee);
    }
}

// After a unit has ended, either its caller continues on this thread, or the next caller that waited for the unit runs it.
void TraceObserver::SubKQEntranceFromExit(EContext* runner, KQEntryRec* entry, OrNull<QElement*> unused, QElement* caller, OrNull<QElement*> running)
{
    LeaveProfiler(runner);
    if (running && running == caller)
        ResumeExecution(runner, running);
    else if (!running && entry->caller)
        ResumeExecution(runner, &entry->callee);
}

// The run ends in the callee's own element or in the clump that ran last.
static const QElement* WhoEndsRun(const EContext* runner, const QElement* callee)
{
    const ElementClock* const clock = ClockOf(callee);
    const QElement* const running = runner->running;
    return running && running->dataSpace == callee->dataSpace && !(clock && clock->IsRunning()) ? running : callee;
}

void TraceObserver::KQExit(EContext* runner, QElement* caller, KQEntryRec* entry, DSHeader* header)
{
    if (Profiles(runner)) {
        StopClock(runner, WhoEndsRun(runner, &entry->callee));
        EndProfiledRun(caller, header);
    }
    LeaveProfiler(runner);
    if (Traces(runner))
        TraceExit(&entry->callee);
}

// -- Global variables

void TraceObserver::StartGlobalAccess(OrNull<QElement*> clump, OrNull<GlobProfRec*> record)
{
    if (clump && Profiles(clump->runner))
        ProfStartGlobalAccess(clump, record);
}

void TraceObserver::StopGlobalAccess(OrNull<QElement*> clump, OrNull<GlobProfRec*> record)
{
    if (clump && Profiles(clump->runner))
        ProfStopGlobalAccess(clump, record);
}

void TraceObserver::StartGlobalAccessWithData(OrNull<QElement*> clump, OrNull<GlobProfRec*> record, DSHeader* header, OrNull<const uint8_t*> data,
                                              OrNull<FPDCOInfoTableEntry*> entry)
{
    if (!clump || !Profiles(clump->runner))
        return;
    StartGlobalAccess(clump, record);
    if (record && entry)
        UpdateGlobalAccessMemory(data, DCOValueType(header, entry), record);
}

// -- Data spaces

void TraceObserver::NormalKQInit(DSHeader* header)
{
    AddTracedSpace(header);
    if (IsKQProfilingMode1())
        (void)InitAllocProfStats(header->owner);  // without memory it isn't measured
}

void TraceObserver::NormalKQDispose(DSHeader* header) { RemoveTracedSpace(header); }
