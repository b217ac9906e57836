/*
 * Exercises the run state of a KQ through KQExecutionInterface: entering and leaving a run,
 * reservations, resets, resumption, calls from peers and the kinds read from its flags. Each test
 * builds a fresh Unit, which holds the flags, priority and system beside the interface made from
 * them, then sets a state, calls methods and reads the outcome. Panel takes the place of the
 * remote panel and counts the states it is told of.
 */
#include "exec/units/KQExecutionInterface.h"
#include "components/IRemotePanel.h"
#include "context/TargetExecBehavior.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/mirror/RemoteKQObjMethods.h"
#include "support/RunningExec.h"
#include "support/TestKQ.h"
#include <gtest/gtest.h>

namespace {

struct Panel : IRemotePanel {
    // The registered pointer is valid only while this object lives, so the destructor withdraws
    // it.
    Panel() { Component<IRemotePanel>::Provide(this); }
    ~Panel() { Component<IRemotePanel>::Provide(nullptr); }
    void SetRemoteKQState(DataSpace*) override { changes++; }
    int changes = 0;
};

struct Unit {
    // The Unit's own address fills the Gexon parameter and is no real Gexon. execution is declared
    // last because members are initialised in order of declaration, so priority and system are
    // already set when its constructor gets them.
    explicit Unit(bool runsHere = true) : execution(reinterpret_cast<Gexon*>(this), kStandardKQ, {flags, priority, system}, nullptr, runsHere) {}
    KQPersistFlags1 flags;
    int16_t priority = 1;
    int32_t system = -1;
    KQExecutionInterface execution;
};

}  // namespace

TEST(KQExecutionInterface, KeepsWhatCallersNeedWhenARunBeginsAndEnds)
{
    // A reservation must outlast the run: kKQIdleReserved becomes kKQActiveReserved and then
    // kKQIdleReserved again, not kKQIdle.
    const struct {
        uint32_t before, active, idle;
    } cases[] = {
        {kKQIdle, kKQActive, kKQIdle},
        {kKQIdleReserved, kKQActiveReserved, kKQIdleReserved},
        {kKQIdleReservedRunning, kKQActiveReservedRunning, kKQIdleReservedRunning},
    };
    for (const auto& c : cases) {
        Unit unit;
        unit.execution.SetKQExecState(KQExecState(c.before), false);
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
        unit.execution.execState = KQExecState(state);
        const bool runs = HasOwnRun(KQExecState(state)) || state == kKQSuspended || state == kKQRetrying || state == kKQResuming;
        EXPECT_EQ(unit.execution.CanReset(), runs) << state;
        // Free run adds the resting states to those that can be reset. Without it, a unit needs a
        // run of its own or must be suspended, retrying or resuming.
        unit.execution.freeRun = true;
        EXPECT_EQ(unit.execution.CanReset(), runs || IsAtRest(KQExecState(state))) << state;
    }
}

TEST(KQExecutionInterface, IsFreeWhenTheLastReservationEnds)
{
    Unit unit;
    unit.execution.SetKQExecState(kKQIdle, false);
    unit.execution.KQIsReserved(false);
    unit.execution.KQIsReserved(false);
    EXPECT_EQ(unit.execution.GetKQExecState(), uint32_t(kKQReserved));
    // Two reservations were counted, so the first clear leaves one and the state stays
    // kKQReserved. The second brings the count to 0 and the state back to kKQIdle.
    unit.execution.KQIsReservedClear();
    EXPECT_EQ(unit.execution.GetKQExecState(), uint32_t(kKQReserved));
    unit.execution.KQIsReservedClear();
    EXPECT_EQ(unit.execution.GetKQExecState(), uint32_t(kKQIdle));
    // Taking 3 from a count of 0 has to stop at 0, as a negative count would swallow later
    // reservations.
    unit.execution.IncDecReservedCount(-3);
    EXPECT_EQ(unit.execution.reservedCount, 0);
}

// A host may ask twice, or while the unit already runs. An element that is queued twice would cut off the elements behind it.
TEST(KQExecutionInterface, GoesOnOnceAfterEachSuspension)
{
    const RunningExec exec;
    TestKQ space;
    DSHeader* const header = space.MakeReady();
    Unit unit;
    unit.execution.dataBlock = space.dataSpace;
    PrEQ* const system = GetESystem(int32_t(header->systemIndex));
    for (void (ISetKQRunState::*goOn)() : {&ISetKQRunState::ResumePrivate, &ISetKQRunState::RetryPrivate}) {
        (unit.execution.*goOn)();
        EXPECT_EQ(system->queue.count.Get(), 0);  // the unit isn't suspended
        // With resume set, the first call queues the unit. The second must see that this
        // suspension has been answered and leave the count at 1.
        header->resume = 1;
        for (int asked = 0; asked < 2; asked++) {
            (unit.execution.*goOn)();
            EXPECT_EQ(system->queue.count.Get(), 1);
        }
        EXPECT_EQ(RemESystemRunQ(system, &header->entry.callee), 1);
    }
}

TEST(KQExecutionInterface, TakesWhatPeersAskAlsoWithoutADataSpace)
{
    using namespace fq::jq::remoteobject;
    static int cleaned;
    cleaned = 0;
    EXPECT_EQ(InitCleanupTable(nullptr), kNoErr);
    // Should a unit without a data space run the cleanup for a null key when it goes idle, this
    // procedure would be hit and cleaned would rise above 0.
    EXPECT_EQ(RTSetCleanupProcForKey(nullptr, [](void*) { cleaned++; }, nullptr, kCleanupOnIdle), 1);
    for (const bool runsHere : {true, false}) {
        Unit unit(runsHere);
        for (uint32_t id = kSetKQExecStatePrivate; id <= kSetDefaultValPrivate; id++)
            if (id != kSetKQExecStatePrivate + 1)
                RemoteKQMethod(RemoteKQMethodID(id), {1, 1}).Execute(&unit.execution);
    }
    EXPECT_EQ(cleaned, 0);  // cleans up nothing of other units
    DisposeCleanupTable();
}

TEST(KQExecutionInterface, ReadsItsKindFromTheFlags)
{
    Unit unit;
    EXPECT_FALSE(unit.execution.IsReentrantKQ() || unit.execution.IsPooledReentrantKQ());
    unit.flags = kKQReentrancyRequested;
    EXPECT_TRUE(unit.execution.IsFullReentrantKQ());
    // The kinds exclude each other: adding the shared clones flag makes the KQ pooled, and it no
    // longer counts as fully reentrant.
    unit.flags |= kKQSharedClones;
    EXPECT_TRUE(unit.execution.IsPooledReentrantKQ() && !unit.execution.IsFullReentrantKQ());
    unit.execution.SetCompiledBad();
    EXPECT_TRUE(unit.execution.IsCompileBad());
    EXPECT_EQ(unit.execution.Go(), kKQBadErr);
    for (const QuadChar id : {MakeQuadChar("KQEX"), MakeQuadChar("KQRS"), MakeQuadChar("RKQO")})
        EXPECT_TRUE(unit.execution.InheritsFrom(id)) << id;
    EXPECT_FALSE(unit.execution.InheritsFrom(0));
}
