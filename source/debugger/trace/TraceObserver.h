// Follows what execution threads run, for the profiler and the trace tool. It is attached while at least one of the two is
// on.
#pragma once
#include "core/Types.h"
#include "core/threads/Lock.h"
#include "exec/systems/ExecObserver.h"

enum TracingThing : uint8_t { kProfilerThing, kTracerThing };

extern int32_t gKQTracingEnabled;  // not 0 while the trace tool records units

// Each execution context has bits that say whether the profiler or the tracer follows it. Only the context's own thread
// changes them.
class TraceObserver final : public IExecutionObserver {
public:
    MgErr AttachThingToExec(TracingThing thing);    // does nothing if already attached
    MgErr DetachThingFromExec(TracingThing thing);  // returns kArgErr if it isn't attached
    bool IsAttached(TracingThing thing) const { return m_isAttached[thing]; }

    void SubKQEntrance(EContext* runner, QElement* caller, QElement* callee, int32_t observerWord) override;
    void SubKQEntranceFromExit(EContext* runner, KQEntryRec* entry, OrNull<QElement*> unused, QElement* caller, OrNull<QElement*> running) override;
    void SuspendExecution(QElement* clump) override;
    void SuspendExecution(OrNull<EContext*> runner, QElement* clump) override;
    void SuspendExecutionAndSync(EContext* runner, QElement* clump) override;
    void ResumeExecution(QElement* clump) override;
    void ResumeExecution(OrNull<EContext*> runner, QElement* clump) override;
    void KQExit(EContext* runner, QElement* caller, KQEntryRec* entry, DSHeader* header) override;
    void SyncronizeState(SyncronizeExtent extent, EContext* runner, QElement* clump) override;
    void NormalKQInit(DSHeader* header) override;
    void NormalKQDispose(DSHeader* header) override;
    void StartGlobalAccess(OrNull<QElement*> clump, OrNull<GlobProfRec*> record) override;
    void StopGlobalAccess(OrNull<QElement*> clump, OrNull<GlobProfRec*> record) override;
    void StartGlobalAccessWithData(OrNull<QElement*> clump, OrNull<GlobProfRec*> record, DSHeader* header, OrNull<const uint8_t*> data,
                                   OrNull<FPDCOInfoTableEntry*> entry) override;
    void TurnOffProfiling(EContext* runner) override;
    void SuspendProfiling(QElement* clump) override;
    void ResumeProfiling(QElement* clump) override;

    void EnqueuedElement(QElement* clump) override {}
    void SuspendElement(int32_t tokenOrNone) override {}  // -1: none
    void PrepareToSuspendElement(QElement* clump, int32_t* token) override {}
    void ErrorIO(OrNull<DSHeader*> header, int32_t code, int32_t nodeOrNone) override {}
    void TraceGo(QElement* clump, DSHeader* header) override {}
    void TraceFinish(QElement* clump, DSHeader* header) override {}
    void CallChainIDUpdate(EContext* runner, QElement* clump, DSHeader* header, int32_t idOrNone) override {}

private:
    Lock<"TraceObserver"> m_lock;  // held while attaching and detaching
    std::atomic<bool> m_isAttached[2] = {};
};

TraceObserver* GetTraceObserver();
