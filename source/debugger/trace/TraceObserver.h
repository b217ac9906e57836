// Follows what execution threads run, for the profiler and for the trace tool. It is attached while one of them is on.
#pragma once
#include "core/threads/Lock.h"
#include "exec/systems/ExecObserver.h"

enum TracingThing : uint8_t { kProfilerThing, kTracerThing };

extern int32_t gKQTracingEnabled;  // the trace tool records units

// Each context has bits of its own that say who follows it. Only its thread changes them.
class TraceObserver final : public IExecutionObserver {
public:
    MgErr AttachThingToExec(TracingThing thing);    // a second time does nothing
    MgErr DetachThingFromExec(TracingThing thing);  // kArgErr: it isn't attached
    bool IsAttached(TracingThing thing) const { return m_isAttached[thing]; }

    void SubKQEntrance(EContext* context, QElement* caller, QElement* callee, int32_t observerWord) override;
    void SubKQEntranceFromExit(EContext* context, KQEntryRec* entry, QElement* a, QElement* caller, QElement* running) override;
    void SuspendExecution(QElement* element) override;
    void SuspendExecution(EContext* context, QElement* element) override;
    void SuspendExecutionAndSync(EContext* context, QElement* element) override;
    void ResumeExecution(QElement* element) override;
    void ResumeExecution(EContext* context, QElement* element) override;
    void KQExit(EContext* context, QElement* caller, KQEntryRec* entry, DSHeader* header) override;
    void SyncronizeState(SyncronizeExtent extent, EContext* context, QElement* element) override;
    void NormalKQInit(DSHeader* header) override;
    void NormalKQDispose(DSHeader* header) override;
    void StartGlobalAccess(QElement* element, GlobProfRec* record) override;
    void StopGlobalAccess(QElement* element, GlobProfRec* record) override;
    void StartGlobalAccessWithData(QElement* element, GlobProfRec* record, DSHeader* header, const uint8_t* data, FPDCOInfoTableEntry* entry) override;
    void TurnOffProfiling(EContext* context) override;
    void SuspendProfiling(QElement* element) override;
    void ResumeProfiling(QElement* element) override;

    void EnqueuedElement(QElement*) override {}
    void SuspendElement(int32_t) override {}
    void PrepareToSuspendElement(QElement*, int32_t*) override {}
    void ErrorIO(DSHeader*, int32_t, int32_t) override {}
    void TraceGo(QElement*, DSHeader*) override {}
    void TraceFinish(QElement*, DSHeader*) override {}
    void CallChainIDUpdate(EContext*, QElement*, DSHeader*, int32_t) override {}

private:
    Lock<"TraceObserver"> m_lock;  // of attaching
    std::atomic<bool> m_isAttached[2] = {};
};

TraceObserver* GetTraceObserver();
