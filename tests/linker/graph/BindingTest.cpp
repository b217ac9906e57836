/*
 * Exercises how a reference finds its refee. One that is completed before its refee waits and is
 * bound when a matching object is completed; one that comes later finds the object at once. A
 * LoadState can replace names or cancel the binding, and LoadRefee tries to bring in a refee that
 * is missing. The final tests let patches and allocations fail and expect the graph to stay
 * usable.
 */
#include "linker/TestGraph.h"
#include "support/FailingMemory.h"

class BindingTest : public LinkGraphTest {
protected:
    // Holds most of the references in these tests. It is a TestObj itself, so it adds 1 to each
    // count.
    TestObj* m_refer = TestObj::Make("Refer");
};

TEST_F(BindingTest, BindsWhatWaitsWhenItsRefeeIsCreated)
{
    TestRef* waiting = TestRef::Make(m_refer, "Lib:Refee");
    // Not completed yet, so the creation of the refee passes it by. It is bound only by its own
    // completion below, which finds the existing object.
    TestRef* incomplete = new TestRef(Ident("Lib:Refee"), m_refer);
    EXPECT_EQ(waiting->GetRefee(), nullptr);
    LinkObj* refee = TestObj::Make("lib:REFEE");
    EXPECT_EQ(waiting->GetRefee(), refee);
    EXPECT_EQ(incomplete->GetRefee(), nullptr);
    EXPECT_EQ(LinkRef::CompleteCreation(incomplete, nullptr, false), kNoErr);
    EXPECT_EQ(incomplete->GetRefee(), refee);
    EXPECT_EQ(refee->RemoveNoRecurse(), kNoErr);
    EXPECT_EQ(waiting->GetRefee(), nullptr);
}

TEST_F(BindingTest, PrefersTheWholeNameToTheLastPart)
{
    LinkObj* weak = TestObj::Make(Ident("Lib:Refee", "/c/Refee"));
    // The path and the last part of the name agree, which is enough as long as no object has the
    // whole name "Refee".
    EXPECT_EQ(TestRef::Make(m_refer, Ident("Refee", "/c/Refee"))->GetRefee(), weak);
    LinkObj* full = TestObj::Make(Ident("Refee", "/d/Refee"));
    TestObj::Make(Ident("Other:Refee", "/c/Refee"));
    // Now "full" has the whole name but another path, while the two objects in libraries have the
    // path but only the last part of the name. The whole name wins.
    EXPECT_EQ(TestRef::Make(TestObj::Make("Second"), Ident("Refee", "/c/Refee"))->GetRefee(), full);
}

TEST_F(BindingTest, FollowsWhatTheLoadReplaces)
{
    LoadState load(Ident("Top"), LoadStateFlags::kNone);
    load.replaceList.AddFile(Ident("Old"), Ident("New"));
    TestRef* early = TestRef::Make(m_refer, "old");
    // The reference waits as "old", which this load replaces by "New". Creating "New" with the
    // load therefore binds the reference and also renames it. The one made afterwards as "OLD"
    // goes through the same replacement and is bound at once.
    LinkObj* found = TestObj::Make(Ident("New"), &load);
    EXPECT_EQ(early->GetRefee(), found);
    EXPECT_EQ(early->Identity().GetDelimitedName(), "New");
    TestRef* late = TestRef::Make(TestObj::Make("Second"), Ident("OLD"), &load);
    EXPECT_EQ(late->GetRefee(), found);
}

TEST_F(BindingTest, StopsWhenTheLoadIsCancelled)
{
    TestRef* waiting = TestRef::Make(m_refer, "Refee");
    LoadState load(Ident("Top"), LoadStateFlags::kNone);
    load.cancelled = 1;
    // The object itself is still created without an error; only the binding of the waiting
    // reference is left out.
    TestObj::Make(Ident("Refee"), &load);
    EXPECT_EQ(waiting->GetRefee(), nullptr);
}

// Two references wait under different names, which then turn out to name the same unit.
TEST_F(BindingTest, MergesReferencesThatNameTheSame)
{
    LoadState load(Ident("Top"), LoadStateFlags::kNone);
    load.replaceList.AddFile(Ident("Old"), Ident("New"));
    // Merging deletes one of the two references, so they are held by watchers and not by plain
    // pointers.
    LinkRefWatcher byNew(TestRef::Make(m_refer, "New")), byOld(TestRef::Make(m_refer, "Old"));
    LinkObj* refee = TestObj::Make(Ident("New"), &load);
    EXPECT_EQ(m_refer->GetRefs().Count(), 1);
    EXPECT_EQ(refee->GetRefdBy().Count(), 1);
    // Exactly one watcher must give null; which of the two references survives is left open.
    EXPECT_NE(byNew.Get() == nullptr, byOld.Get() == nullptr);
}

TEST_F(BindingTest, MakesSavedPathsAbsolute)
{
    TestObj* refer = TestObj::Make(Ident("Me", "/c/x/Me"));
    const auto path = [&](std::initializer_list<const char*> names) {
        PathRef relative(PathRef::kRelative);
        for (const char* name : names)
            relative.AppendCStr(name);
        return TestRef::Make(refer, LinkIdentity(QualifiedName("Refee"), nullptr, &relative))->GetPath()->ToString(PathRef::kStringUnix);
    };
    // Counted from the refer's own path: ".." takes "Me" off "/c/x/Me", and "y" and "Refee" are
    // added to the "/c/x" that remains. A path that is only a name isn't resolved and stays as it
    // is.
    EXPECT_EQ(path({"..", "y", "Refee"}), "/c/x/y/Refee");
    EXPECT_EQ(path({"Refee"}), "Refee");
}

// -- Loading

struct LoadCase {
    const char* name;
    uint64_t flags;
    // What the reference's own loader returns, if it is called at all.
    MgErr loaderErr;
    // How often the loader has run after two calls of LoadRefee.
    int32_t loads;
    // Expected from the first call: a missing refee or a cancelled load is not passed on as an
    // error, but a damaged one is.
    MgErr err;
    // Whether the reference is marked bad afterwards. With kRemoteDbgKQ that happens although the
    // loader never ran; when refees are not wanted, the reference stays unmarked.
    bool tried;
};
class LoadRefeeTest : public BindingTest, public testing::WithParamInterface<LoadCase> {};

TEST_P(LoadRefeeTest, LoadsOnce)
{
    const LoadCase& c = GetParam();
    TestRef* ref = TestRef::Make(m_refer, "Refee");
    ref->loadErr = c.loaderErr;
    LoadState load(Ident("Top"), c.flags);
    EXPECT_EQ(ref->LoadRefee(&load), c.err);
    // A second call must not try again, not even after a failure: "Damaged" gives its error once,
    // then kNoErr, and the count of loads stays at 1.
    EXPECT_EQ(ref->LoadRefee(&load), kNoErr);
    EXPECT_EQ(ref->loads, c.loads);
    EXPECT_EQ(ref->PatchStatusBad(), c.tried);
    EXPECT_FALSE(ref->flagsInLoad.Has(LoadStateFlags::kTopLevelOnly));
    // Flags changed for the refee's sake must be put back, as the same load goes on to serve other
    // references.
    EXPECT_EQ(load.flags, LoadStateFlags(c.flags));
}

INSTANTIATE_TEST_SUITE_P(Flags, LoadRefeeTest, testing::Values(
    LoadCase{"Plain", LoadStateFlags::kOpenFP | LoadStateFlags::kNoSearch, kNoErr, 1, kNoErr, true},
    LoadCase{"Missing", 0, kNotFoundErr, 1, kNoErr, true},
    LoadCase{"Cancelled", 0, kCancelledErr, 1, kNoErr, true},
    LoadCase{"Damaged", 0, kCorruptErr, 1, kCorruptErr, true},
    LoadCase{"NoRefees", LoadStateFlags::kDoNotLoadRefees, kNoErr, 0, kNoErr, false},
    LoadCase{"EmbeddedOnly", LoadStateFlags::kOnlyEmbeddedRefees, kNoErr, 0, kNoErr, false},
    LoadCase{"RemoteDebugging", LoadStateFlags::kRemoteDbgKQ, kNoErr, 0, kNoErr, true}),
    [](const auto& info) { return info.param.name; });

TEST_F(BindingTest, LoadsAgainUnderANewName)
{
    TestRef* ref = TestRef::Make(m_refer, "Refee");
    LoadState load(Ident("Top"), LoadStateFlags::kNone);
    EXPECT_EQ(ref->LoadRefee(&load), kNoErr);
    // The first attempt found nothing and would block another. A new name lifts that, so the next
    // call loads again and creates the refee under the new name.
    ref->UpdateNameAndResolve(Ident("Renamed"), LinkObj::kRefsFollow);
    ref->makesRefee = true;
    EXPECT_EQ(ref->LoadRefee(&load), kNoErr);
    ASSERT_NE(ref->GetRefee(), nullptr);
    EXPECT_EQ(ref->GetRefee()->Identity().GetDelimitedName(), "Renamed");
}

TEST_F(BindingTest, LoadsAgainWhatLackedMemory)
{
    TestRef* const ref = TestRef::Make(m_refer, "Refee");
    const LinkRefWatcher watcher(ref);  // the first watcher allocates the watchers' lock, so it is made here
    ref->makesRefee = true;
    LoadState load(Ident("Top"), LoadStateFlags::kNone);
    {
        const FailingAllocation memory(0);
        // Lack of memory says nothing about the refee, so unlike a missing one it doesn't use up
        // the attempt, and the next call loads again.
        EXPECT_EQ(ref->LoadRefee(&load), kMemErr);
    }
    EXPECT_EQ(ref->LoadRefee(&load), kNoErr);
    EXPECT_TRUE(ref->GetRefee());
}

TEST_F(BindingTest, LoadsAllRefeesAndWhatComesUpMeanwhile)
{
    for (const char* name : {"a", "b"})
        TestRef::Make(m_refer, name)->makesRefee = true;
    TestRef* missing = TestRef::Make(m_refer, "c");
    LoadState load(Ident("Top"), LoadStateFlags::kNone);
    // The list of what to load grows and changes while "a" and "b" are created. The refee that
    // can't be found doesn't fail the whole: 3 objects are the refer, "a" and "b", and "c" is only
    // marked bad.
    EXPECT_EQ(m_refer->LoadRefees(&load, true, 0), kNoErr);
    EXPECT_EQ(TestObj::Count(), 3);
    EXPECT_TRUE(missing->PatchStatusBad());
}

// -- Failures

TEST_F(BindingTest, StaysBadWhileItsRefeeCannotBeTakenAway)
{
    TestObj* refee = TestObj::Make("Refee");
    TestRef* ref = TestRef::Make(m_refer, "Refee");
    refee->Break(true);
    ASSERT_TRUE(m_refer->IsBad());
    ref->patchErr = kMemErr;
    // The patch fails, so the reference still leads to the broken object and the refer has to
    // remain bad. Taking the badness away before the patch succeeded would show it as good.
    EXPECT_EQ(ref->ChangeRefee(nullptr), kMemErr);
    EXPECT_EQ(ref->GetRefee(), refee);
    EXPECT_TRUE(m_refer->IsBad());
    ref->patchErr = kNoErr;
    EXPECT_EQ(ref->ChangeRefee(nullptr), kNoErr);
    EXPECT_FALSE(m_refer->IsBad());
}

// Whichever allocation fails, the graph stays consistent: the next attempt succeeds, and everything can be closed.
TEST_F(BindingTest, SurvivesWithoutMemory)
{
    DebugLines lines;
    const LinkIdentity oldIdentity = Ident("Refee"), newIdentity = Ident("New");
    // The body is run again with another allocation failing until it returns true, which means
    // that it got through without an error.
    ForEachFailingAllocation([&] {
        const MgErr err = CodeOf([&] {
            TestObj* refee = new TestObj(oldIdentity);
            TestRef* ref = new TestRef(oldIdentity, m_refer);
            OrThrow(LinkRef::CompleteCreation(ref, nullptr, false));
            OrThrow(LinkObj::CompleteCreation(refee, nullptr));
            OrThrow(refee->UpdateName(newIdentity, LinkObj::kRefsFollow));
            OrThrow(ref->GetRefee() == refee ? kNoErr : kFailureErr);
        });
        // The failure can come before or after the renaming, so a surviving refee is looked for
        // under both names.
        for (const LinkIdentity& identity : {oldIdentity, newIdentity})
            if (LinkObj* refee = LinkObjFindByName(identity, kTestObj)) {
                EXPECT_EQ(refee->RemoveNoRecurse(), kNoErr);
            }
        EXPECT_EQ(TestObj::Count(), 1);
        // Takes the first reference until none is left, since each removal shortens the list. A
        // leftover would be carried into the next round.
        while (m_refer->GetRefs().Count())
            EXPECT_EQ(m_refer->GetRefs().At(0)->RemoveNoRecurse(), kNoErr);
        return !err;
    });
}
