/*
 * Follows bad news through the graph: an object that is broken turns its direct and indirect
 * callers bad, and they turn good once no way to a broken object is left. Each object keeps a set
 * of the bad objects it reaches, which is what lets one repair or one removed reference be taken
 * back correctly. Break changes the state and tells the callers; setting broken directly tells
 * nobody until a test or recalculation is called. The last tests cover the managers that
 * recalculation works with.
 */
#include "linker/TestGraph.h"
#include "linker/state/RecalcLinkObjDeferMgr.h"

class GoodBadTest : public LinkGraphTest {
protected:
    // Makes a reference for each pair of refer and refee.
    void Link(std::initializer_list<std::pair<TestObj*, TestObj*>> pairs)
    {
        for (auto [refer, refee] : pairs)
            TestRef::Make(refer, refee->Identity());
    }
    TestObj *top = TestObj::Make("top"), *left = TestObj::Make("left"), *right = TestObj::Make("right"), *bottom = TestObj::Make("bottom");
};

TEST_F(GoodBadTest, TurnsAllCallersBadAndGoodAgain)
{
    Link({{top, left}, {left, bottom}, {bottom, top}, {right, right}});  // with circles
    bottom->Break(true);
    EXPECT_TRUE(top->IsBad() && left->IsBad() && bottom->IsBad());
    EXPECT_FALSE(right->IsBad());
    // The set names the object that is broken itself, not the one on the way: top lists bottom and
    // not left.
    EXPECT_EQ(top->ErrorReport().badSubObjs.Members(), LinkObjSet{bottom});
    // The circle leads from bottom back to bottom, but an object is not listed among its own bad
    // sub-objects.
    EXPECT_TRUE(bottom->ErrorReport().badSubObjs.Members().empty());
    bottom->Break(false);
    EXPECT_FALSE(top->IsBad() || left->IsBad() || bottom->IsBad());
}

TEST_F(GoodBadTest, KeepsABadObjectThatIsReachedAnotherWay)
{
    // A diamond: top reaches bottom through left and through right.
    Link({{top, left}, {top, right}, {left, bottom}, {right, bottom}});
    bottom->Break(true);
    LinkRef* ref = FindLinkRefInList(left->GetRefs(), bottom->Identity(), kTestRef, true);
    EXPECT_EQ(ref->RemoveNoRecurse(), kNoErr);
    EXPECT_FALSE(left->IsBad());
    // One of the two ways is gone, and top must stay bad because of the other.
    EXPECT_TRUE(right->IsBad() && top->IsBad());
    ref = FindLinkRefInList(right->GetRefs(), bottom->Identity(), kTestRef, true);
    EXPECT_EQ(ref->RemoveNoRecurse(), kNoErr);
    EXPECT_FALSE(right->IsBad() || top->IsBad());
}

// The objects on the way have already told others that they are bad, and must be able to take that back.
TEST_F(GoodBadTest, SurvivesAReferThatThrowsAtBadNews)
{
    struct Thrower : TestObj {
        using TestObj::TestObj;
        MgErr ReactInternallyToPossibleSubObjStateChange(LinkObj*, LinkObjBadEnum, LinkObjBadEnum now) override
        {
            // Throws only at bad news, so the good news that follows can still get through.
            return now == kLinkObjBad ? throw std::bad_alloc() : kNoErr;
        }
    };
    // Make builds plain TestObj objects, so this one is created and completed by hand.
    auto* const thrower = new Thrower(Ident("thrower"));
    ASSERT_EQ(LinkObj::CompleteCreation(thrower, nullptr), kNoErr);
    Link({{thrower, left}, {left, bottom}});
    // Set directly, so that the call below does the telling and its error can be seen. The
    // exception has to come back as kMemErr instead of leaving the linker.
    bottom->broken = true;
    EXPECT_EQ(bottom->TestIfSelfChangedGoodBadState(), kMemErr);
    EXPECT_TRUE(left->IsBad());
    bottom->Break(false);
    EXPECT_FALSE(left->IsBad() || thrower->IsBad());
}

TEST_F(GoodBadTest, BindingBringsTheBadNewsAlong)
{
    bottom->Break(true);
    Link({{top, left}});
    // The callee is bad before it is bound, and left already has a caller, so binding must pass
    // the news on to top as well.
    Link({{left, bottom}});
    EXPECT_TRUE(top->IsBad());
    EXPECT_EQ(bottom->RemoveNoRecurse(), kNoErr);
    EXPECT_FALSE(top->IsBad() || left->IsBad());
}

TEST_F(GoodBadTest, RecalculatesFromItsNeighbours)
{
    Link({{top, left}, {left, bottom}});
    bottom->Break(true);
    // Nobody is told of this change; the recalculation has to discover it and inform top.
    left->broken = true;
    EXPECT_EQ(left->RecalculateGoodBadState(), kNoErr);
    EXPECT_EQ(top->ErrorReport().badSubObjs.Members(), (LinkObjSet{left, bottom}));
    left->broken = false;
    // Once repaired, left still refers to bottom, so it remains bad and only its own entry
    // disappears from top.
    EXPECT_EQ(left->RecalculateGoodBadState(), kNoErr);
    EXPECT_EQ(top->ErrorReport().badSubObjs.Members(), LinkObjSet{bottom});
    EXPECT_EQ(left->ErrorReport().badSubObjs.Members(), LinkObjSet{bottom});
}

TEST_F(GoodBadTest, LeavesFrozenObjectsAlone)
{
    // Freezing happens while top is good. After that neither a bad callee nor its own breaking
    // changes its state.
    top->FreezeGoodBadStateIfGood();
    Link({{top, bottom}});
    bottom->Break(true);
    EXPECT_FALSE(top->IsBad());
    top->Break(true);
    EXPECT_FALSE(top->IsBad());
    EXPECT_EQ(top->RecalculateGoodBadState(), kNoErr);
}

TEST_F(GoodBadTest, RefusesAnUnfinishedRecalculation)
{
    DebugLines lines;
    RecalcLinkObjDeferMgr manager;
    bool wasBad = true;
    EXPECT_EQ(top->StartLinkObjErrRecalculation(&manager, &wasBad), kNoErr);
    // Start and Finish enclose a recalculation of the bad sub-objects. That step is left out here,
    // so Finish refuses.
    EXPECT_EQ(top->FinishLinkObjErrRecalculation(&manager, wasBad), kFailureErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{3, "No one ever called RecalculateSetOfBadSubObjs for [LinkIdentity \"top\" [ NULL Context]"}}));
}

TEST_F(GoodBadTest, ScopesOfRecalculationNest)
{
    RecalcLinkObjDeferMgr outer(true);
    {
        // An inner scope joins the outer one instead of replacing it, and its end must not close
        // the outer one either.
        RecalcLinkObjDeferMgr inner(true);
        EXPECT_EQ(RecalcLinkObjDeferMgr::gmInProgress, &outer);
    }
    EXPECT_EQ(RecalcLinkObjDeferMgr::gmInProgress, &outer);
    {
        // With these arguments the scope hides the manager in progress, and its end brings that
        // manager back.
        RecalcLinkObjDeferMgr hides(false, true);
        EXPECT_EQ(RecalcLinkObjDeferMgr::gmInProgress, nullptr);
    }
    EXPECT_EQ(RecalcLinkObjDeferMgr::gmInProgress, &outer);
}
