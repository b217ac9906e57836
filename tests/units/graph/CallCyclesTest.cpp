#include "units/graph/CallCycles.h"
#include "units/graph/LinkedUnits.h"

class CallCyclesTest : public LinkedUnits {};

TEST_F(CallCyclesTest, KnowsWhoCallsWhom)
{
    Calls("A>B B>C D>C E>E");
    EXPECT_TRUE(IsKQStaticlyCalledFromOtherKQ(Unit("A"), Unit("C")));
    EXPECT_FALSE(IsKQStaticlyCalledFromOtherKQ(Unit("C"), Unit("A")));
    EXPECT_FALSE(IsKQStaticlyCalledFromOtherKQ(Unit("C"), Unit("C")));
    EXPECT_TRUE(IsKQStaticlyCalledFromOtherKQ(Unit("E"), Unit("E")));
}

// Each unit calls two units, which both call the next one. So there are far too many ways to the end to follow each of them.
TEST_F(CallCyclesTest, FollowsAnyNumberOfWays)
{
    const auto name = [](char letter, int i) { return letter + std::to_string(i); };
    for (int i = 0; i < 40; i++)
        Calls(name('A', i) + ">" + name('L', i) + " " + name('A', i) + ">" + name('R', i) + " " + name('L', i) + ">" + name('A', i + 1) + " " +
              name('R', i) + ">" + name('A', i + 1));
    EXPECT_FALSE(DetectIllegalRecursiveCycles(Unit("A0"), Unit("A40")->m_linkObj, kNoTypeProp));
    EXPECT_TRUE(DetectIllegalRecursiveCycles(Unit("A40"), Unit("A0")->m_linkObj, kNoTypeProp));
}

constexpr KQPersistFlags1 kPlain, kCloned = kKQReentrant, kPooled = kKQReentrant | kKQSharedClones;

// A circle of calls that contains a pool can run. A unit that was bad because of the circle checks its calls again.
TEST_F(CallCyclesTest, BadUnitsOfALegalCircleAreToldOfIt)
{
    Gexon *const good = Unit("A", kPooled), *const bad = Unit("B", kPooled);
    Calls("A>B");
    bad->m_persistFlags1 |= kKQBadSubKQLink;
    EXPECT_EQ(bad->m_linkObj->TestIfSelfChangedGoodBadState(), kNoErr);
    for (Gexon* unit : {good, bad})
        unit->m_persistFlags2 |= kKQFitsItsCallees;
    EXPECT_FALSE(DetectIllegalRecursiveCycles(bad, good->m_linkObj, kPropAll));
    EXPECT_TRUE(good->m_persistFlags2 & kKQFitsItsCallees);
    EXPECT_FALSE(bad->m_persistFlags2 & kKQFitsItsCallees);
}

struct CycleCase {
    const char* name;
    const char* calls;
    std::array<KQPersistFlags1, 3> flags;  // of A, B and C
    bool any, callers;                     // when C calls A
};
class CallCycleTest : public LinkedUnits, public testing::WithParamInterface<CycleCase> {};

TEST_P(CallCycleTest, IsIllegalWhenAUnitWaitsForItself)
{
    const CycleCase& c = GetParam();
    Gexon* const first = Unit("A", c.flags[0]);
    Unit("B", c.flags[1]);
    Gexon* const last = Unit("C", c.flags[2]);
    Calls(c.calls);
    EXPECT_EQ(DetectIllegalRecursiveCycles(last, first->m_linkObj, kNoTypeProp), c.any);
    EXPECT_EQ(DetectIllegalRecursiveCycles(last, first->m_linkObj, kReportOnlySelfError), c.callers);
}

INSTANTIATE_TEST_SUITE_P(Kinds, CallCycleTest, testing::Values(
    CycleCase{"NoCircle",      "C>B B>A",     {kPlain, kPlain, kPlain},    false, false},
    CycleCase{"Plain",         "A>B B>C",     {kPlain, kPlain, kPlain},    true,  true},
    CycleCase{"OnlyClones",    "A>B B>C",     {kCloned, kCloned, kCloned}, true,  true},
    CycleCase{"Pool",          "A>B B>C",     {kCloned, kPooled, kCloned}, false, false},
    CycleCase{"OneIsPlain",    "A>B B>C",     {kPlain, kPooled, kPooled},  true,  false},
    CycleCase{"OneWayIsPlain", "A>C A>B B>C", {kPooled, kPlain, kPooled},  true,  false}),
    [](const auto& info) { return info.param.name; });
