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

// -- Who follows a context

static constexpr uint32_t kProfiles = 1, kTraces = 2;

static bool Profiles(const EContext* context) { return context && context->profiling & kProfiles; }
static bool Traces(const EContext* context) { return context && context->profiling & kTraces; }

// When the thread let go of a clump. The next one that it runs begins there, which spares a reading of the clock, unless the thread
// does something else before.
static thread_local _HRTime tLetGo;

// The last context that leaves lets the records go.
[[gnu::noinline, gnu::cold]] static void EndProfiling(EContext* context)
{
    context->profiling = context->profiling & ~kProfiles;
    PostProfileUpdate();
}

static void LeaveProfiler(EContext* context)
{
    if (Profiles(context) && !IsKQProfilingMode1())
        EndProfiling(context);
}

// The records may go once the profiler is off and no context says that it uses them. So a context says it first, and then looks again:
// one of both sees the other (AnyEContextObserved has the other fence).
static void JoinProfiler(EContext* context)
{
    if (Profiles(context) || !IsKQProfilingMode1())
        return;
    context->profiling = context->profiling | kProfiles;
    std::atomic_thread_fence(std::memory_order_seq_cst);
    if (!IsKQProfilingMode1())
        EndProfiling(context);
}

void TraceObserver::SyncronizeState(SyncronizeExtent extent, EContext* context, QElement*)
{
    if (extent != kBeforeClump && extent != kAfterExit) {
        DBG_REPORT(kDWarn, "SyncronizeState should be passed a SyncronizeExtent!");
        return;
    }
    LeaveProfiler(context);
    if (extent == kAfterExit)
        tLetGo = {};
    if (extent != kBeforeClump)
        return;
    JoinProfiler(context);
    context->profiling = (context->profiling & ~kTraces) | (gKQTracingEnabled ? kTraces : 0);
}

void TraceObserver::TurnOffProfiling(EContext* context)
{
    tLetGo = {};
    if (!Profiles(context))
        return;
    context->profiling = context->profiling & ~kProfiles;
    if (IsKQProfilingOff())
        PostProfileUpdate();
}

// -- Clumps

static bool GoesFromClumpToClump(const EContext* context) { return !context->OnUISystem() && !context->synchronous; }

static void StopClock(const EContext* context, const QElement* element)
{
    StopKQClock(ClockOf(element), GoesFromClumpToClump(context) ? &tLetGo : nullptr);
}

static void StartClock(const QElement* element)
{
    const _HRTime letGo = std::exchange(tLetGo, {});
    ElementClock* const clock = ClockOf(element);
    if (clock && element->index >= kQECallee)  // those before it prepare the run
        ProfileKQBegin(element->dataSpace);
    if (clock && letGo.seconds)
        clock->start = letGo;
    else if (clock)
        StopKQClock(nullptr, &clock->start);
}

void TraceObserver::SuspendExecution(QElement* element) { SuspendExecution(element->context, element); }
void TraceObserver::ResumeExecution(QElement* element) { ResumeExecution(element->context, element); }

void TraceObserver::SuspendExecution(EContext* context, QElement* element)
{
    if (Traces(context))
        TraceSuspension(element);
    tLetGo = {};
    if (Profiles(context))
        SwitchKQClock(element, nullptr);
}

void TraceObserver::SuspendExecutionAndSync(EContext* context, QElement* element)
{
    if (Traces(context))
        TraceSuspension(element);
    if (Profiles(context))
        StopClock(context, element);
    LeaveProfiler(context);
}

void TraceObserver::ResumeExecution(EContext* context, QElement* element)
{
    if (Profiles(context))
        StartClock(element);
    if (Traces(context))
        TraceResumption(element);
}

void TraceObserver::SuspendProfiling(QElement* element) { SuspendExecution(element); }
void TraceObserver::ResumeProfiling(QElement* element) { ResumeExecution(element); }

// -- Calls

void TraceObserver::SubKQEntrance(EContext* context, QElement* caller, QElement* callee, int32_t)
{
    if (Profiles(context)) {
        StopClock(context, caller);
        if (IsKQProfilingMode1())
            StartClock(callee);
    }
    LeaveProfiler(context);
    if (Traces(context)) {
        TraceSuspension(caller);
        TraceResumption(callee);
    }
}

// The caller goes on here, or the next one has the unit.
void TraceObserver::SubKQEntranceFromExit(EContext* context, KQEntryRec* entry, QElement*, QElement* caller, QElement* running)
{
    LeaveProfiler(context);
    if (running && running == caller)
        ResumeExecution(context, running);
    else if (!running && entry->caller)
        ResumeExecution(context, &entry->callee);
}

// Its own element, or the clump that was the last one.
static const QElement* WhoEndsRun(const EContext* context, const QElement* callee)
{
    const ElementClock* const clock = ClockOf(callee);
    const QElement* const running = context->running;
    return running && running->dataSpace == callee->dataSpace && !(clock && clock->IsRunning()) ? running : callee;
}

void TraceObserver::KQExit(EContext* context, QElement* caller, KQEntryRec* entry, DSHeader* header)
{
    if (Profiles(context)) {
        StopClock(context, WhoEndsRun(context, &entry->callee));
        EndProfiledRun(caller, header);
    }
    LeaveProfiler(context);
    if (Traces(context))
        TraceExit(&entry->callee);
}

// -- Global variables

void TraceObserver::StartGlobalAccess(QElement* element, GlobProfRec* record)
{
    if (element && Profiles(element->context))
        ProfStartGlobalAccess(element, record);
}

void TraceObserver::StopGlobalAccess(QElement* element, GlobProfRec* record)
{
    if (element && Profiles(element->context))
        ProfStopGlobalAccess(element, record);
}

void TraceObserver::StartGlobalAccessWithData(QElement* element, GlobProfRec* record, DSHeader* header, const uint8_t* data, FPDCOInfoTableEntry* entry)
{
    if (!element || !Profiles(element->context))
        return;
    StartGlobalAccess(element, record);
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
