// Units that have only a state, linked into contexts.
#pragma once
#include "context/ContextImports.h"
#include "context/JQContext.h"
#include "support/QuietKQ.h"
#include "support/Texts.h"
#include <vector>

struct TestUnit : QuietKQ {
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

    KQExecState GetKQExecState() const override { return KQExecState(state); }
    bool CanReset() const override { return state == kKQActive; }
    DataSpace* DataBlock() const override { return reinterpret_cast<DataSpace*>(const_cast<TestUnit*>(this)); }
    Gexon* OwnerKQ() const override { return const_cast<TestUnit*>(this)->AsKQ(); }

    void SetKQExecState(KQExecState newState, bool) override { state = newState; }
};

class TestUnits : public IGexon {
public:
    JQContext* GetContext(const Gexon* unit) override { return TestUnit::Of(unit)->context; }
    IKQExecutionState* GetExecutionInterface(Gexon* unit) override { return TestUnit::Of(unit); }
    KQExecState GetKQExecState(const Gexon* unit) override { return TestUnit::Of(unit)->GetKQExecState(); }
    int16_t GetReservedCount(const Gexon* unit) override { return TestUnit::Of(unit)->reserved; }
    void GetKQDebugString(const Gexon*, PStr text) override { CToPStr("a unit", text); }
    Gexon* GetDataSpaceKQ(DataSpace* ds) override { return reinterpret_cast<Gexon*>(ds); }
    Gexon* GetNextInstrument(const Gexon* unit) override { return TestUnit::KQOf(TestUnit::Of(unit)->next); }
    Gexon* GetPreviousInstrument(const Gexon* unit) override { return TestUnit::KQOf(TestUnit::Of(unit)->previous); }
};

// Removes all units from a context.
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
