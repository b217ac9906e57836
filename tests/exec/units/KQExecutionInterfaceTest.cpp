#include "exec/units/KQExecutionInterface.h"
#include "context/TargetExecBehavior.h"
#include "headless/interfaces/IRemotePanel.h"
#include <gtest/gtest.h>

namespace {

struct Panel : IRemotePanel {
    Panel() { Component<IRemotePanel>::Provide(this); }
    ~Panel() override { Component<IRemotePanel>::Provide(nullptr); }
    void SetRemoteKQState(DataSpace*) override { changes++; }
    int changes = 0;
};

struct Unit {
    KQPersistFlags1 flags;
    int16_t priority = 1;
    int32_t system = -1;
    KQExecutionInterface execution{reinterpret_cast<Gexon*>(this), 2, {flags, priority, system}, nullptr, true};
};

}  // namespace

TEST(KQExecutionInterface, KeepsWhatCallersNeedWhenARunBeginsAndEnds)
{
    const struct {
        uint32_t before, active, idle;
    } cases[] = {
        {kKQIdle, kKQActive, kKQIdle},
        {kKQIdleReserved, kKQActiveReserved, kKQIdleReserved},
        {kKQIdleReservedRunning, kKQActiveReservedRunning, kKQIdleReservedRunning},
    };
    for (const auto& c : cases) {
        Unit unit;
        unit.execution.SetKQExecState(c.before, false);
        unit.execution.SetKQActive();
        EXPECT_EQ(unit.execution.GetKQExecState(), c.active);
        unit.execution.SetKQFreeRun(true);
        unit.execution.SetKQIdle();
        EXPECT_EQ(unit.execution.GetKQExecState(), c.idle);
        EXPECT_FALSE(unit.execution.GetKQFreeRun());
    }
}

TEST(KQExecutionInterface, TellsOfRealChangesOnly)
{
    const Panel panel;
    Unit unit;
    unit.execution.SetKQExecState(kKQIdle, true);
    unit.execution.SetKQExecState(kKQIdle, true);
    EXPECT_EQ(panel.changes, 1);
}

TEST(KQExecutionInterface, KnowsWhatCanBeReset)
{
    for (uint32_t state = 0; state < 16; state++) {
        Unit unit;
        unit.execution.execState = state;
        const bool runs = state == kKQActive || state == kKQActiveReserved || state == kKQSuspended || state == kKQRetrying || state == kKQResuming;
        const bool isIdle = state == kKQIdle || state == kKQIdleReserved || state == kKQIdleReservedRunning;
        EXPECT_EQ(unit.execution.CanReset(), runs) << state;
        unit.execution.freeRun = true;
        EXPECT_EQ(unit.execution.CanReset(), runs || isIdle) << state;
    }
}

TEST(KQExecutionInterface, IsFreeWhenTheLastReservationEnds)
{
    Unit unit;
    unit.execution.SetKQExecState(kKQIdle, false);
    unit.execution.KQIsReserved(false);
    unit.execution.KQIsReserved(false);
    EXPECT_EQ(unit.execution.GetKQExecState(), uint32_t(kKQReserved));
    unit.execution.KQIsReservedClear();
    EXPECT_EQ(unit.execution.GetKQExecState(), uint32_t(kKQReserved));
    unit.execution.KQIsReservedClear();
    EXPECT_EQ(unit.execution.GetKQExecState(), uint32_t(kKQIdle));
    unit.execution.IncDecReservedCount(-3);
    EXPECT_EQ(unit.execution.reservedCount, 0);
}

TEST(KQExecutionInterface, ReadsItsKindFromTheFlags)
{
    Unit unit;
    EXPECT_FALSE(unit.execution.IsReentrantKQ() || unit.execution.IsPooledReentrantKQ());
    unit.flags = kKQReentrancyRequested;
    EXPECT_TRUE(unit.execution.IsFullReentrantKQ());
    unit.flags |= kKQSharedClones;
    EXPECT_TRUE(unit.execution.IsPooledReentrantKQ() && !unit.execution.IsFullReentrantKQ());
    unit.execution.SetCompiledBad();
    EXPECT_TRUE(unit.execution.IsCompileBad());
    EXPECT_EQ(unit.execution.Go(), kKQBadErr);
    for (const QuadChar id : {MakeQuadChar("KQEX"), MakeQuadChar("KQRS"), MakeQuadChar("RKQO")})
        EXPECT_TRUE(unit.execution.InheritsFrom(id)) << id;
    EXPECT_FALSE(unit.execution.InheritsFrom(0));
}
