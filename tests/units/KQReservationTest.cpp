/*
 * Checks how reserving a unit or a data space spreads to what it calls or needs, and how releasing
 * undoes it. Units carry a count and a state; data spaces carry a count in their header and run
 * code of their own when first reserved and last released. The Space helper supplies such code,
 * and can keep a reservation waiting while the message pump does other work. Releases are matched
 * with reservations, and the counts must then be back at zero.
 */
#include "units/KQReservation.h"
#include "UnitsFixture.h"
#include "components/IProbeRuntime.h"
#include "core/memory/AllocTracker.h"
#include "core/threads/ThEvent.h"
#include "exec/dataspace/DataSpace.h"
#include "types/kinds/containers/TDBlock.h"
#include "units/Gexon.h"
#include "exec/interfaces/IExecKQ.h"
#include "support/RunningExec.h"
#include "units/interfaces/ExecKQ.h"

namespace {

class Reservation : public UnitsTest {
protected:
    Reservation() { Component<IExecKQ>::Provide(GetExecKQ()); }
    ~Reservation() override { Component<IExecKQ>::Provide(nullptr); }

    // Both units are set to idle after linking, so that the states read later come from what the
    // test does.
    static void Call(const std::unique_ptr<Gexon>& caller, const std::unique_ptr<Gexon>& callee)
    {
        EXPECT_EQ(caller->InsertCallee(callee.get(), kListEnd) | callee->InsertCaller(caller.get(), kListEnd), kNoErr);
        caller->SetExecState(kKQIdle, false);
        callee->SetExecState(kKQIdle, false);
    }
    static int Count(const std::unique_ptr<Gexon>& unit) { return unit->m_execution.reservedCount; }
    static uint32_t State(const std::unique_ptr<Gexon>& unit) { return unit->m_execution.GetKQExecState(); }

    std::unique_ptr<Gexon> m_top = Unit(kStandardKQ, "Top"), m_left = Unit(kStandardKQ, "Left"), m_right = Unit(kStandardKQ, "Right"),
                           m_shared = Unit(kStandardKQ, "Shared");
};

// A data space whose code counts how often it is reserved and released. It may also reserve another data space.
struct Space {
    explicit Space(const std::unique_ptr<Gexon>& unit, Space* needs = nullptr)
    {
        const uint32_t sizes[] = {sizeof(DSHeader), sizeof(DSInit)};
        for (const uint32_t size : sizes)
            EXPECT_EQ(m_map.AddEntry(TypeMapEntry(TDRAlignedBlock(size, 4), 0)), kNoErr);
        MgErr err;
        dataSpace = DataSpaceCreate(&err, unit.get(), 16, 0, &m_map);
        EXPECT_EQ(err, kNoErr);
        header = dataSpace->Header();
        header->initialized = 1;
        header->procs = m_procs;
        // The code gets only the header, so it finds this object through variableStore. A Space
        // must therefore stay where it was built.
        header->variableStore = this;
        m_needs = needs;
        m_procs[kProcReserveUnreserve] = AsCodeProc(+[](DSHeader* which) -> int32_t {
            Space& space = *static_cast<Space*>(which->variableStore);
            space.runs++;
            // The same proc serves both directions. The count has already been changed when it
            // runs: above 0 means reserve, 0 means release.
            if (space.m_needs)
                GetKQReservationInterface()->ReserveUnreserveDS(space.m_needs->dataSpace, which->reservationCount > 0);
            return 0;
        });
    }
    ~Space()
    {
        // Without procs in the header, disposal finds no code of this object to run.
        header->procs = nullptr;
        DataSpaceDispose(dataSpace);
    }

    DataSpace* dataSpace;
    DSHeader* header;
    int runs = 0;

    // Has code that runs until the main loop has done `meanwhile` once.
    void PreparesUntil(std::function<void()> meanwhile)
    {
        header->invariantCode = header->invariantMayEnter = 1;
        header->invariantElement.dataSpace = header;
        header->invariantElement.index = kQEInvariant;
        header->procs[kProcRun] = AsCodeProc(+[](DSHeader*, QElement*) -> void* { return nullptr; });
        // The hook captures nothing and reads these two statics instead, so only one Space can
        // prepare at a time.
        static DSHeader* preparing;
        static std::function<void()> work;
        preparing = header;
        work = std::move(meanwhile);
        SetThMsgPumpHook([](int32_t) {
            // The hook is removed first, so pumping inside work can't start it again.
            // invariantRunning is cleared last, since that ends the wait.
            SetThMsgPumpHook(nullptr);
            work();
            preparing->invariantRunning = 0;
        });
    }

private:
    DSTM m_map;
    CodeProc m_procs[kCodeProcs] = {};
    Space* m_needs;
};

}  // namespace

TEST_F(Reservation, ReachesWhatSeveralCallOnce)
{
    Call(m_top, m_left);
    Call(m_top, m_right);
    Call(m_left, m_shared);
    Call(m_right, m_shared);
    // Shared is reached by way of Left and Right but counted once. Left's own reservation then
    // makes it 2, and the two releases bring it to 1 and 0. Only at 0 does it turn idle.
    GetKQReservationInterface()->ReserveUnreserveSubKQsOfKQ(m_top.get(), true);
    EXPECT_EQ(Count(m_top), 0);
    EXPECT_EQ(Count(m_left), 1);
    EXPECT_EQ(Count(m_shared), 1);
    EXPECT_EQ(State(m_shared), uint32_t(kKQReserved));

    ReserveUnreserveKQ(m_left.get(), true);
    EXPECT_EQ(Count(m_shared), 2);
    GetKQReservationInterface()->ReserveUnreserveSubKQsOfKQ(m_top.get(), false);
    EXPECT_EQ(State(m_shared), uint32_t(kKQReserved));
    EXPECT_EQ(State(m_right), uint32_t(kKQIdle));
    ReserveUnreserveKQ(m_left.get(), false);
    EXPECT_EQ(State(m_shared), uint32_t(kKQIdle));
}

// There may be no memory when a large program begins or ends. So reserving its units must not take memory for each, not even the first time.
TEST_F(Reservation, OfManyUnitsNeedsNoMemoryForEach)
{
    constexpr int32_t kUnits = 3000;
    constexpr size_t kKeptForLettingGo = 31 << 10;
    static std::atomic<int32_t> allocations;
    static std::atomic<size_t> bytes;
    std::vector<std::unique_ptr<Gexon>> callees;
    for (int32_t i = 0; i < kUnits; i++)
        Call(m_top, callees.emplace_back(Unit(kStandardKQ, "Callee")));
    EXPECT_TRUE(GetKQReservationInterface()->HasMemory());
    for (const bool reserve : {true, false}) {
        allocations = bytes = 0;
        // Returning false lets each allocation go ahead, so this only counts. The limits are 300
        // allocations and 31744 bytes for 3000 units, about 10 bytes a unit.
        gAllocRefuseProc = [](size_t size) { return allocations++, bytes += size, false; };
        ReserveUnreserveKQ(m_top.get(), reserve);
        gAllocRefuseProc = nullptr;
        EXPECT_LT(allocations, kUnits / 10) << reserve;
        EXPECT_LT(bytes, kKeptForLettingGo) << reserve;
        EXPECT_EQ(State(callees.back()), uint32_t(reserve ? kKQReserved : kKQIdle));
    }
}

TEST_F(Reservation, OfClassesOnlyCounts)
{
    Call(m_top, m_left);
    ReserveUnreserveKQCounted(m_top.get(), true);
    ReserveUnreserveKQCounted(m_top.get(), true);
    EXPECT_EQ(Count(m_left), 2);
    // One release more than there were reservations: the count goes 2, 1, 0 and stays 0.
    for (int i = 0; i < 3; i++)
        ReserveUnreserveKQCounted(m_top.get(), false);
    EXPECT_EQ(Count(m_left), 0);
    EXPECT_EQ(State(m_left), uint32_t(kKQReserved));  // stays reserved until the next ordinary release
    ReserveUnreserveKQ(m_top.get(), true);
    ReserveUnreserveKQ(m_top.get(), false);
    EXPECT_EQ(State(m_left), uint32_t(kKQIdle));
}

TEST_F(Reservation, RepeatsWhatTheCodeOfADataSpaceAskedFor)
{
    Space needed(m_shared), space(m_top, &needed);
    IKQReservation& reservation = *GetKQReservationInterface();
    reservation.ReserveUnreserveDS(space.dataSpace, true);
    EXPECT_EQ(needed.header->reservationCount, 1u);
    // The second reservation doesn't run the code again, as runs stays 1, but it still adds one to
    // needed. It repeats what was noted in nestedReservations, which is null again after the last
    // release.
    reservation.ReserveUnreserveDS(space.dataSpace, true);
    EXPECT_EQ(needed.header->reservationCount, 2u);
    EXPECT_EQ(space.runs, 1);
    EXPECT_EQ(needed.runs, 1);
    for (int i = 0; i < 2; i++)
        reservation.ReserveUnreserveDS(space.dataSpace, false);
    EXPECT_EQ(needed.header->reservationCount, 0u);
    EXPECT_EQ(space.runs, 2);
    EXPECT_EQ(needed.runs, 2);
    EXPECT_EQ(space.header->nestedReservations, nullptr);

    m_lines.Take();
    reservation.ReserveUnreserveDS(needed.dataSpace, false);
    EXPECT_EQ(needed.runs, 2);
    // Compares just the first 52 characters, the length of this text, so whatever follows the
    // value is ignored.
    EXPECT_EQ(m_lines.Take().at(0).text.substr(0, 52), "unexpected val in ReserveUnreserveDS_Internal, val:0");
}

// While the code for values that never change runs, the main loop may start another unit.
TEST_F(Reservation, CountsWhatOthersReserveWhileItWaits)
{
    const RunningExec exec;
    Space needed(m_shared), space(m_top, &needed);
    // One reservation comes from here and one from space's own code, which makes 2. Releasing
    // space takes away only its own, and the direct release takes the other.
    space.PreparesUntil([&] { GetKQReservationInterface()->ReserveUnreserveDS(needed.dataSpace, true); });
    GetKQReservationInterface()->ReserveUnreserveDS(space.dataSpace, true);
    EXPECT_EQ(needed.header->reservationCount, 2u);
    for (Space* const reserved : {&space, &needed})
        GetKQReservationInterface()->ReserveUnreserveDS(reserved->dataSpace, false);
    EXPECT_EQ(needed.header->reservationCount, 0u);
}

// A class is loaded while two programs use its relatives, and one of them isn't ready yet. Meanwhile the other one may end.
TEST_F(Reservation, OfSeveralWaitsOnlyWhenAllAreReserved)
{
    const RunningExec exec;
    Call(m_left, m_shared);
    Call(m_right, m_shared);
    Space first(m_top), second(m_left);
    uint32_t reserved = 0;
    // Reads the second count while the first data space is still waiting. It must be 1 by then, so
    // that what the other program uses stays reserved if that program ends.
    first.PreparesUntil([&] { reserved = second.header->reservationCount; });
    // The last two roots each reach Shared, one by reserving Left and one as the caller Right, so
    // its count is 2.
    const std::vector<KQReservation::Root> users{{.dataSpace = first.dataSpace}, {.dataSpace = second.dataSpace}, {.unit = m_left.get()}, {.caller = m_right.get()}};
    ReserveUnreserveAllCounted(users, true);
    EXPECT_EQ(reserved, 1u);
    EXPECT_EQ(Count(m_shared), 2);
    ReserveUnreserveAllCounted(users, false);
    EXPECT_EQ(Count(m_shared), 0);
}

// A host that has put a probe on a wire disconnects while the program gets ready.
TEST_F(Reservation, LeavesOutProbesThatWereRemovedMeanwhile)
{
    struct Probes final : IProbeRuntime {
        void ReserveProbe(Gexon*) override { reserved++; }
        int32_t reserved = 0;
    } probes;
    Component<IProbeRuntime>::Provide(&probes);
    const RunningExec exec;
    Space space(m_top);
    space.header->probeUnits = m_left.get();
    space.PreparesUntil([&] {
        // The header forgets the unit before it's deleted. The reservation has to read probeUnits
        // after the wait, as a pointer kept from before would be stale.
        space.header->probeUnits = nullptr;
        m_left.reset();
    });
    GetKQReservationInterface()->ReserveUnreserveDS(space.dataSpace, true);
    EXPECT_FALSE(m_left);
    EXPECT_EQ(probes.reserved, 0);
    GetKQReservationInterface()->ReserveUnreserveDS(space.dataSpace, false);
    Component<IProbeRuntime>::Provide(nullptr);
}

TEST_F(Reservation, CallersOfARunningUnitAreBadUntilItIsIdle)
{
    Call(m_top, m_shared);
    m_shared->SetExecState(kKQActive, false);
    KQNotReservable(m_shared.get());
    EXPECT_TRUE(m_top->m_execution.IsSubKQNotReservable());
    EXPECT_EQ(State(m_top), uint32_t(kKQBad));
    // Has no effect while the state is kKQActive. Only the same call after kKQIdle frees the
    // caller.
    KQReservable(m_shared.get());  // a part of it is still running
    EXPECT_TRUE(m_top->m_execution.IsSubKQNotReservable());
    m_shared->SetExecState(kKQIdle, false);
    KQReservable(m_shared.get());
    EXPECT_FALSE(m_top->m_execution.IsSubKQNotReservable());
    EXPECT_EQ(State(m_top), uint32_t(kKQIdle));
}
