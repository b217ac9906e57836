/*
 * Checks the table of procedures that are called when a unit goes idle, is reset or ends. Tests
 * register Note with a number as its argument, trigger the clean-up of a unit and compare the
 * numbers gathered in s_calls. Beyond the plain case they change the table while it is being
 * walked, start one clean-up inside another, hold units and let memory run out. The last test
 * covers the single procedure that a clump can have, which is kept in the header of its unit
 * instead.
 */
#include "exec/cleanup/CleanupTable.h"
#include "exec/interfaces/IJQManager.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/TestKQ.h"
#include <algorithm>
#include <map>

namespace {

struct Units : IExecKQ {
    Units() { Component<IExecKQ>::Provide(this); }
    ~Units() { Component<IExecKQ>::Provide(nullptr); }
    // The sum is the number of holds still open: making a unit not purgeable adds one, and making
    // it purgeable again takes one away.
    int32_t SetPurgeability(Gexon* unit, bool purgeable) override { return holds[unit] += purgeable ? -1 : 1; }
    std::map<Gexon*, int32_t> holds;
};
struct Manager : IJQManager {
    Manager() { Component<IJQManager>::Provide(this); }
    ~Manager() { Component<IJQManager>::Provide(nullptr); }
    void PostCloseOrPurge(LinkObjWatcher*) override { purges++; }
    int purges = 0;
};

// Each test gets a fresh table. The numbers are static because Note is a plain function that gets
// nothing but its argument, so they must be cleared before each test. The argument is the number
// itself cast to a pointer, and nothing may dereference it.
class CleanupTableTest : public testing::Test {
protected:
    CleanupTableTest()
    {
        EXPECT_EQ(InitCleanupTable(nullptr), kNoErr);
        s_calls.clear();
    }
    ~CleanupTableTest() override { DisposeCleanupTable(); }

    static void Note(void* argument) { s_calls.push_back(int32_t(reinterpret_cast<intptr_t>(argument))); }
    static void* Argument(int32_t value) { return reinterpret_cast<void*>(intptr_t(value)); }
    static int32_t Register(TestKQ& unit, int32_t value, int32_t mode) { return RTSetCleanupProcForKey(unit.Unit(), Note, Argument(value), CleanupMode(mode)); }

    static inline std::vector<int32_t> s_calls;
};

}  // namespace

// Registering 1 twice still gives one call. Removal finds an entry by procedure and argument
// without naming the unit, and returns 0 once it is gone. The first clean-up leaves out 2, which
// waits for a reset, and 3, which belongs to the other unit; the call with null then reaches 3.
TEST_F(CleanupTableTest, CallsEachOnceWhenItsTimeHasCome)
{
    TestKQ unit, other;
    unit.MakeReady();
    other.MakeReady();
    EXPECT_EQ(Register(unit, 1, kCleanupOnIdle), 1);
    EXPECT_EQ(Register(unit, 1, kCleanupOnIdle), 1);
    EXPECT_EQ(Register(unit, 2, kCleanupOnReset), 1);
    EXPECT_EQ(Register(other, 3, kCleanupOnIdle), 1);
    EXPECT_EQ(Register(unit, 4, kCleanupOnIdle), 1);
    EXPECT_EQ(RTSetCleanupProc(Note, Argument(4), kCleanupRemove), 1);
    EXPECT_EQ(RTSetCleanupProc(Note, Argument(4), kCleanupRemove), 0);
    CallCleanupProcsNow(unit.dataSpace);
    EXPECT_EQ(s_calls, std::vector<int32_t>{1});
    CallResetCleanupProcsNow(unit.dataSpace);
    EXPECT_EQ(s_calls, (std::vector<int32_t>{1, 2}));
    CallCleanupProcs(nullptr);
    EXPECT_EQ(s_calls, (std::vector<int32_t>{1, 2, 3}));
}

TEST_F(CleanupTableTest, AProcedureThatIsHandedOverWaitsForTheOtherUnit)
{
    TestKQ unit, other;
    unit.MakeReady();
    other.MakeReady();
    EXPECT_EQ(Register(unit, 1, kCleanupOnIdle), 1);
    EXPECT_EQ(HandOverCleanupProc(other.Unit(), Note, Argument(1)), 1);
    EXPECT_EQ(HandOverCleanupProc(other.Unit(), Note, Argument(2)), 1) << "a procedure that no unit had registered wasn't added";
    CallCleanupProcsNow(unit.dataSpace);
    EXPECT_TRUE(s_calls.empty());
    CallCleanupProcsNow(other.dataSpace);
    // Both must be called once, but their order isn't fixed, so they are counted.
    EXPECT_EQ(std::ranges::count(s_calls, 1) + std::ranges::count(s_calls, 2), 2);
    EXPECT_EQ(s_calls.size(), 2u);
}

TEST_F(CleanupTableTest, GoesOnWhileProceduresRegisterOthers)
{
    // Static, because a lambda that is passed as a plain function pointer can't capture the unit.
    static TestKQ* registering;
    TestKQ unit;
    unit.MakeReady();
    registering = &unit;
    const auto addMore = [](void*) {
        Note(Argument(-1));
        Register(*registering, 100, kCleanupOnIdle);
        RTSetCleanupProc(Note, Argument(7), kCleanupRemove);
    };
    for (int32_t i = 0; i < 10; i++)
        Register(unit, i, kCleanupOnReset);
    RTSetCleanupProcForKey(unit.Unit(), addMore, nullptr, kCleanupOnIdle);
    Register(unit, 50, kCleanupOnIdle);
    // The walk meets an entry that adds 100 and removes 7 from the same table. 100 must still be
    // called in this pass, and of the ten entries for a reset nine remain.
    CallCleanupProcsNow(unit.dataSpace);
    std::ranges::sort(s_calls);
    EXPECT_EQ(s_calls, (std::vector<int32_t>{-1, 50, 100}));
    s_calls.clear();
    CallResetCleanupProcsNow(unit.dataSpace);
    EXPECT_EQ(s_calls.size(), 9u);
}

// The end of one unit can end other units. Their clean-up procedures are then called inside that of the first.
TEST_F(CleanupTableTest, MissesNothingWhileOthersAreCleaned)
{
    static TestKQ* ending;
    TestKQ unit, other;
    unit.MakeReady();
    other.MakeReady();
    ending = &other;
    Register(other, 1, kCleanupOnIdle);
    // The inner clean-up takes out entries of the other unit, which lie before and behind this
    // one's in the order of registration. The outer walk must neither skip 2, 3, 4 and 6 nor call
    // 1 and 5 again.
    RTSetCleanupProcForKey(unit.Unit(), [](void*) { CallCleanupProcsNow(ending->dataSpace); }, nullptr, kCleanupOnIdle);
    for (int32_t i = 2; i < 5; i++)
        Register(unit, i, kCleanupOnIdle);
    Register(other, 5, kCleanupOnIdle);
    Register(unit, 6, kCleanupOnIdle);
    CallCleanupProcsNow(unit.dataSpace);
    std::ranges::sort(s_calls);
    EXPECT_EQ(s_calls, (std::vector<int32_t>{1, 2, 3, 4, 5, 6}));
}

TEST_F(CleanupTableTest, HoldsAUnitAsLongAsItIsNeeded)
{
    const Manager manager;
    Units units;
    // Any distinct addresses will do: they serve as keys only and are never used as units.
    Gexon* const held = reinterpret_cast<Gexon*>(&units);
    Gexon* const key = reinterpret_cast<Gexon*>(&units.holds);
    EXPECT_EQ(CleanupTableUpdate(key, nullptr, Note, Argument(1), kCleanupOnIdle, nullptr, nullptr), 1);
    // The entry exists already without a held unit. The first round adds the hold, and the second
    // must not add another, or a single release would leave the unit held.
    for (int i = 0; i < 2; i++)
        EXPECT_EQ(CleanupTableUpdate(key, nullptr, Note, Argument(1), kCleanupOnIdle, held, nullptr), 1);
    EXPECT_EQ(units.holds[held], 1);
    // Looks entries up by the held unit, not by key. It calls the procedure, gives the hold back
    // and posts one purge; a second time it finds nothing and returns 0.
    EXPECT_EQ(CleanupTableUpdate(nullptr, nullptr, nullptr, nullptr, kCleanupForHeldUnit, held, nullptr), 1);
    EXPECT_EQ(s_calls, std::vector<int32_t>{1});
    EXPECT_EQ(units.holds[held], 0);
    EXPECT_EQ(manager.purges, 1);
    EXPECT_EQ(CleanupTableUpdate(nullptr, nullptr, nullptr, nullptr, kCleanupForHeldUnit, held, nullptr), 0);
}

// A program never releases what it couldn't register. So the table always has some free places, and the first allocation that fails costs
// nothing.
TEST_F(CleanupTableTest, GrowsAndSaysWhenItCannot)
{
    const DebugLines lines;
    TestKQ unit;
    unit.MakeReady();
    int32_t count = 0;
    while (count < 255)
        EXPECT_EQ(Register(unit, count++, kCleanupOnIdle), 1);
    // Every allocation fails from here on, so the loop uses up the free places until Register
    // returns 0. At least 64 must have been left.
    gAllocRefuseProc = [](size_t) { return true; };
    while (Register(unit, count, kCleanupOnIdle))
        count++;
    gAllocRefuseProc = nullptr;
    EXPECT_GE(count, 255 + 64);
    {
        const FailingAllocation noMemory(0);
        // The value that was refused last is used again, so count equals the number of registered
        // entries afterwards.
        EXPECT_EQ(Register(unit, count++, kCleanupOnIdle), 1);
    }
    CallCleanupProcsNow(unit.dataSpace);
    EXPECT_EQ(s_calls.size(), size_t(count));
}

TEST_F(CleanupTableTest, KeepsOneProcedureForAClump)
{
    TestKQ unit;
    QElement* const clump = &unit.MakeReady()->clumps[0];
    EXPECT_EQ(SetElementCleanup(nullptr, Note, nullptr), kArgErr);
    // Clearing a procedure that was never set succeeds and doesn't allocate the array.
    EXPECT_EQ(SetElementCleanup(clump, nullptr, nullptr), kNoErr);
    EXPECT_EQ(unit.Header()->elementCleanups, nullptr);
    {
        const FailingAllocation noMemory(0);  // the clump wouldn't wait after an error, so this must succeed
        EXPECT_EQ(SetElementCleanup(clump, Note, Argument(5)), kNoErr);
    }
    // The index of a clump starts at 1, the array at 0.
    EXPECT_EQ(unit.Header()->elementCleanups[clump->index - 1].argument, Argument(5));
    clump->isBeingStopped = 1;
    // A clump that is being stopped takes no new procedure and loses the one it had.
    EXPECT_EQ(SetElementCleanup(clump, Note, Argument(6)), kElementResetErr);
    EXPECT_EQ(unit.Header()->elementCleanups[clump->index - 1].proc, nullptr);
    clump->isBeingStopped = 0;
}
