// Units that are no more than their state, chained into contexts.
#pragma once
#include "context/ContextImports.h"
#include "context/JQContext.h"
#include "support/Texts.h"
#include <vector>

struct TestUnit : IKQExecutionState {
    TestUnit(JQContext* owner, uint32_t runState, int16_t reservedCount = 0) : context(owner), state(runState), reserved(reservedCount)
    {
        Gexon* const first = owner->FirstKQ();
        previous = Of(owner->LastKQ());
        if (previous)
            previous->next = this;
        owner->SetKQEnds(first ? first : AsKQ(), AsKQ());
    }
    void Leave()
    {
        (previous ? previous->next : none) = next;
        (next ? next->previous : none) = previous;
        context->SetKQEnds(previous ? context->FirstKQ() : KQOf(next), next ? context->LastKQ() : KQOf(previous));
    }

    static TestUnit* Of(const Gexon* unit) { return reinterpret_cast<TestUnit*>(const_cast<Gexon*>(unit)); }
    static Gexon* KQOf(TestUnit* unit) { return reinterpret_cast<Gexon*>(unit); }
    Gexon* AsKQ() { return KQOf(this); }

    JQContext* const context;
    uint32_t state;
    int16_t reserved;
    TestUnit *next = nullptr, *previous = nullptr;
    static inline TestUnit* none;

    uint32_t GetKQExecState() const override { return state; }
    bool CanReset() const override { return state == kKQActive; }
    DataSpace* DataBlock() const override { return reinterpret_cast<DataSpace*>(const_cast<TestUnit*>(this)); }
    Gexon* OwnerKQ() const override { return const_cast<TestUnit*>(this)->AsKQ(); }
    int16_t KQType() const override { return 2; }

    bool IsReentrantKQ() const override { return false; }
    bool IsFullReentrantKQ() const override { return false; }
    bool IsSubroutineKQ() const override { return false; }
    bool IsPooledReentrantKQ() const override { return false; }
    bool IsCompileBad() const override { return false; }
    bool CloneListInstances() override { return false; }
    void SetCompiledBad() override {}
    bool HasBadSubKQLink() const override { return false; }
    AlignedBlock* CodeBlock() const override { return nullptr; }
    void Resume() override {}
    void Retry() override {}
    void SetKQRetrying() override {}
    void SetKQResuming() override {}
    bool GetKQFreeRun() const override { return false; }
    void SetKQFreeRun(bool) override {}
    void SetKQActive() override {}
    bool IsKQPaused() const override { return false; }
    void SetKQExecState(uint32_t newState, bool) override { state = newState; }
    void SetKQIdle() override {}
    void SetKQSuspended() override {}
    MgErr Go() override { return kNoErr; }
    void SetDSFPHeapStatus(bool, bool) override {}
    void FPDCOOpFlagsSet(int32_t, uint32_t, uint32_t) override {}
    void SetDSWindowStatus(bool) override {}
    void OpValueUpdate(int32_t, int32_t) override {}
    void UpdateRunningState() override {}
    void SetDefaultVal(int32_t, int32_t) override {}
    void CallCleanupProcs() override {}
    void CallResetCleanupProcs() override {}
    void SignalFPActivity() override {}
    void AdjustPriority() override {}
    bool IsKQCompiledForDifferentCodeID() const override { return false; }
    void SetKQCompiledForDifferentCodeID() override {}
};

class TestUnits : public IGexon {
public:
    JQContext* GetContext(const Gexon* unit) override { return TestUnit::Of(unit)->context; }
    IKQExecutionState* GetExecutionInterface(Gexon* unit) override { return TestUnit::Of(unit); }
    uint32_t GetKQExecState(const Gexon* unit) override { return TestUnit::Of(unit)->state; }
    int16_t GetReservedCount(const Gexon* unit) override { return TestUnit::Of(unit)->reserved; }
    void GetKQDebugString(const Gexon*, PStr text) override { CToPStr("a unit", text); }
    Gexon* GetDataSpaceKQ(DataSpace* ds) override { return reinterpret_cast<Gexon*>(ds); }
    Gexon* GetNextInstrument(const Gexon* unit) override { return TestUnit::KQOf(TestUnit::Of(unit)->next); }
    Gexon* GetPreviousInstrument(const Gexon* unit) override { return TestUnit::KQOf(TestUnit::Of(unit)->previous); }
};

// Takes all units of a context out of it.
class TestCleanUp : public IKQStuff {
public:
    MgErr CleanUpTestSet(int32_t, int32_t, JQContext* context) override
    {
        m_cleaned++;
        while (context && context->FirstKQ())
            TestUnit::Of(context->FirstKQ())->Leave();
        return kNoErr;
    }
    int m_cleaned = 0;
};
