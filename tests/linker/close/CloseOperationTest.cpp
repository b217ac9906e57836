/*
 * Exercises the closing of link objects. Purge asks for an object to go; with no scope open it
 * finishes at once and returns whether the object has gone, while inside an AutoCloseOperation it
 * returns false and the object stays until the outermost scope ends. Objects that only the closed
 * one used follow it, and so do circles. The last test changes a graph at random and compares the
 * linker's record of bad objects with its own walk over the references.
 */
#include "linker/TestGraph.h"
#include "types/core/TDHooks.h"
#include "types/core/UnusedTypes.h"
#include <random>

class CloseOperationTest : public LinkGraphTest {};

TEST_F(CloseOperationTest, TakesAlongWhatOnlyTheClosedObjectUsed)
{
    LinkObj *caller = TestObj::Make("caller"), *other = TestObj::Make("other");
    TestObj::Make("own"), TestObj::Make("below"), TestObj::Make("shared"), TestObj::Make("weak");
    TestRef::Make(caller, "own"), TestRef::Make(caller, "shared"), TestRef::Make(other, "shared");
    // "below" hangs from "own" and not from "caller", so it goes only if closing is carried on
    // from level to level.
    TestRef::Make(LinkObjFindByName(Ident("own"), kTestObj), "below");
    // Nobody else uses "weak", yet it stays, because a reference that consents to the purge of its
    // refee doesn't take it along.
    TestRef::Make(caller, "weak")->consents = true;
    EXPECT_TRUE(caller->Purge(0, 0));
    for (const char* gone : {"caller", "own", "below"})
        EXPECT_EQ(LinkObjFindByName(Ident(gone), kTestObj), nullptr) << gone;
    for (const char* stays : {"other", "shared", "weak"})
        EXPECT_NE(LinkObjFindByName(Ident(stays), kTestObj), nullptr) << stays;
}

TEST_F(CloseOperationTest, KeepsWhatSomebodyNeedsOrHolds)
{
    LinkObj *caller = TestObj::Make("caller"), *callee = TestObj::Make("callee");
    TestRef::Make(caller, "callee");
    // The caller could be closed as well, but a purge of the callee alone doesn't take away what a
    // living caller needs.
    EXPECT_FALSE(callee->Purge(0, 0));
    // From here the caller is held. The hold protects the callee too, as it is reached from the
    // caller; the later call with true lifts it.
    caller->AdjustPurgeability(false);
    EXPECT_FALSE(callee->CanBePurged());
    EXPECT_FALSE(caller->Purge(0, 0));
    EXPECT_EQ(TestObj::Count(), 2);
    caller->AdjustPurgeability(true);
    EXPECT_TRUE(caller->CanBePurged());
    EXPECT_TRUE(caller->Purge(0, 0));
    EXPECT_EQ(TestObj::Count(), 0);
}

TEST_F(CloseOperationTest, ClosesCircles)
{
    LinkObj *a = TestObj::Make("a"), *b = TestObj::Make("b");
    TestRef::Make(a, "b"), TestRef::Make(b, "a");
    // Each of the two has the other as its caller, so waiting for an object without callers would
    // keep both forever. They may go because nothing outside the circle needs them.
    EXPECT_TRUE(a->CanBePurged());
    EXPECT_TRUE(b->Purge(0, 0));
    EXPECT_EQ(TestObj::Count(), 0);
}

TEST_F(CloseOperationTest, WaitsForTheOutermostScope)
{
    {
        AutoCloseOperation outer(AutoCloseOperation::kDirect);
        AutoCloseOperation inner(AutoCloseOperation::kDirect);
        // Only the outer scope starts an operation and the inner one joins it. Both purges
        // therefore return false, even the one with 1 as its first argument, and Finish on the
        // inner scope closes nothing: the count is still 2 until the outer scope ends.
        EXPECT_FALSE(inner.Started());
        EXPECT_FALSE(TestObj::Make("direct")->Purge(1, 0));
        EXPECT_FALSE(TestObj::Make("later")->Purge(0, 0));
        EXPECT_EQ(inner.Finish(), kNoErr);
        EXPECT_EQ(TestObj::Count(), 2);
    }
    EXPECT_EQ(TestObj::Count(), 0);
}

// Removes an object by force that was already to be closed, as a failed load does with its unit.
TEST_F(CloseOperationTest, ForgetsWhatGoesByForce)
{
    const AutoCloseOperation scope;
    LinkObj* const object = TestObj::Make("a");
    EXPECT_FALSE(object->Purge(0, 0));
    // The object is still waiting in the open scope when it is deleted. It must be taken off there
    // too, or the end of the scope would touch a deleted object.
    EXPECT_EQ(object->RemoveNoRecurse(), kNoErr);
    EXPECT_EQ(TestObj::Count(), 0);
}

TEST_F(CloseOperationTest, CollectsUnusedTypesOnceAllHaveGone)
{
    struct Unit : TestObj {
        using TestObj::TestObj;
        // Each of the three units asks for a collection as it is destroyed. The closing scope has
        // to join these requests into one that runs after the last unit.
        ~Unit() override { GarbageCollectDictionariesOnKQDispose(); }
    };
    static int32_t collections;
    // The static keeps its value if the test is repeated in the same process, so it is reset here.
    collections = 0;
    // The listener is called with a bool, and adding it counts only the calls that announce a
    // beginning.
    SetGarbageCollectingListener([](bool begins) { collections += begins; });
    {
        AutoCloseOperation closing;
        for (const char* name : {"a", "b", "c"}) {
            auto* const unit = new Unit(Ident(name));
            EXPECT_EQ(LinkObj::CompleteCreation(unit, nullptr), kNoErr);
            EXPECT_FALSE(unit->Purge(0, 0));
        }
    }
    SetGarbageCollectingListener(nullptr);
    EXPECT_EQ(TestObj::Count(), 0);
    EXPECT_EQ(collections, 1);
}

TEST_F(CloseOperationTest, RemovalOfAReferenceEndsItsLastRefee)
{
    LinkObj* caller = TestObj::Make("caller");
    TestObj::Make("callee");
    LinkRef *kept = TestRef::Make(caller, "callee"), *last = TestRef::Make(TestObj::Make("second"), "callee");
    // Three objects exist: caller, callee and second. Removing "kept" leaves the callee, which
    // second still uses, so 3 remain. Removing "last" without recursion leaves it although nobody
    // uses it, so 3 again. A new reference removed with recursion is once more the only one, so
    // the callee goes with it and 2 remain.
    EXPECT_EQ(kept->RemoveRecurse(), kNoErr);
    EXPECT_EQ(TestObj::Count(), 3);
    EXPECT_EQ(last->RemoveNoRecurse(), kNoErr);
    EXPECT_EQ(TestObj::Count(), 3);
    EXPECT_EQ(TestRef::Make(caller, "callee")->RemoveRecurse(), kNoErr);
    EXPECT_EQ(TestObj::Count(), 2);
}

// If a reference can't release its object, other objects are still closed, and the reference doesn't lead to a deleted object.
TEST_F(CloseOperationTest, GoesOnAfterAFailure)
{
    LinkObj* callee = TestObj::Make("callee");
    TestObj::Make("another");
    TestRef* ref = TestRef::Make(TestObj::Make("caller"), "callee");
    LinkRefWatcher watcher(ref);
    ref->consents = true;
    // The consent lets the callee be purged although the caller refers to it, and then the
    // reference fails to let go. It is deleted in that case, so the watcher gives null, and the
    // one object left is the caller.
    ref->patchErr = kFailureErr;
    {
        AutoCloseOperation scope;
        callee->Purge(0, 0);
        LinkObjFindByName(Ident("another"), kTestObj)->Purge(0, 0);
    }
    EXPECT_EQ(TestObj::Count(), 1);
    EXPECT_EQ(watcher.Get(), nullptr);
}

// After random changes of a graph, closing its objects leaves nothing behind, and an object is only bad for a reason.
TEST_F(CloseOperationTest, EmptiesAGraphThatChangedAtRandom)
{
    constexpr int32_t kNames = 40;
    // The fixed seed gives the same sequence of numbers in each run, so a failure can be repeated.
    std::mt19937 random(4711);
    const auto name = [&] { return "unit" + std::to_string(random() % kNames); };
    const auto find = [&] { return static_cast<TestObj*>(LinkObjFindByName(Ident(name()), kTestObj)); };
    for (int32_t step = 0; step < 4000; step++) {
        TestObj* object = find();
        const LinkIdentity newIdentity = Ident(name());
        const bool isFree = !LinkObjFindByName(newIdentity, kTestObj);
        const uint32_t change = random() % 10;
        // Rolls 0 to 2 create, 3 to 5 add a reference, 6 toggles badness, 7 removes a reference, 8
        // renames and 9 purges one time in four. A roll whose condition fails falls to the next
        // branch that fits: a 1 with a name already taken adds a reference, if an object was
        // found.
        if (change < 3 && isFree)
            TestObj::Make(newIdentity);
        else if (!object)
            continue;
        else if (change < 6)
            TestRef::Make(object, newIdentity)->consents = random() % 4 == 0;
        else if (change < 7)
            object->Break(!object->broken);
        else if (change < 8 && object->GetRefs().Count())
            (void)object->GetRefs().At(0)->RemoveNoRecurse();
        else if (change < 9 && isFree)
            EXPECT_EQ(object->UpdateName(newIdentity, LinkObj::ReferAction(random() % 3)), kNoErr);
        else if (random() % 4 == 0)
            object->Purge(0, 0);
    }
    // Works out afresh what the linker keeps up to date during the changes: the objects below this
    // one that are bad in themselves. The object itself is left out even when a circle leads back
    // to it.
    for (LinkObjIterator all(kTestObj); all.More(); all.Next()) {
        LinkObjSet below, reached;
        std::vector<LinkObj*> next{all.Current()};
        while (!next.empty()) {
            LinkObj* object = next.back();
            next.pop_back();
            // Only a refee that is new to the reached set is walked further, so circles come to an
            // end.
            for (AllRefsIterator refs(object->GetRefs()); refs.More(); refs.Next())
                if (LinkObj* refee = refs.Current()->GetRefee(); refee && reached.insert(refee)) {
                    next.push_back(refee);
                    if (refee->IsSelfBad() && refee != all.Current())
                        below.insert(refee);
                }
        }
        ASSERT_EQ(all.Current()->ErrorReport().badSubObjs.Members(), below);
    }
    {
        // The scope keeps the objects alive until the loop is over; without it, an earlier purge
        // could delete a later entry and its watcher would give null.
        AutoCloseOperation scope;
        for (const LinkObjWatcher& object : WatchLinkObjs(kTestObj))
            object.Get()->Purge(0, 0);
    }
    EXPECT_EQ(TestObj::Count(), 0);
}
