// Units that call methods of classes, and the versions and terminals that they were compiled for.
#include "classes/api/ClassMembersTesting.h"
#include "classes/objects/ClassesForUnits.h"
#include "support/FailingMemory.h"
#include "units/graph/BadRefs.h"

namespace {

class ClassCallers : public ClassMembersTest {
protected:
    ClassCallers()
    {
        Write("A.jqclass", "", {{"draw.kq", true}});
        Write("B.jqclass", "A.jqclass", {{"draw.kq", true}});
        b = LoadClass("B.jqclass");
        a = b ? b->GetParentClassLibrary() : nullptr;
    }
    void SetUp() override { ASSERT_TRUE(a && API(a) && API(b)) << m_err; }

    template <class Ref = KQToUDClassAPILinkRef>
    Ref* Refer(Gexon* caller, const UDClassLibrary* library, const UDClassAPILinkCache& cache = {}, InvokeUsage usage = kAPIMethod)
    {
        auto* const ref = new Ref(library->APIs().MakeClassAPIIdentity(usage, "draw.kq"), ObjectOf(caller), cache);
        EXPECT_EQ(LinkRef::CompleteCreation(ref, nullptr, false), kNoErr);
        return ref;
    }
    static bool WasMarked(const Gexon* caller) { return !(caller->m_persistFlags2 & kKQFitsItsCallees); }
    Gexon* Caller(const std::string& name)
    {
        Gexon* const unit = Unit(name);
        unit->m_persistFlags2 |= kKQFitsItsCallees;
        return unit;
    }

    UDClassLibrary *a, *b;
};

TEST_F(ClassCallers, LearnHowTheMethodIs)
{
    Gexon* const draw = Unit("A.jqclass:draw.kq", true);
    Gexon* const caller = Caller("main.kq");
    const UDClassAPILinkCache& cache = Refer(caller, a)->Cache();
    EXPECT_EQ(cache.version, a->Version());
    EXPECT_NE(cache.linkState, UDClassAPILinkCache::kLinkIsInternal);
    EXPECT_TRUE(cache.mayAccess);
    EXPECT_EQ(cache.functionType, draw->GetCPTM());
    EXPECT_FALSE(WasMarked(caller)) << "the caller was marked for recompiling although the method fits";
    EXPECT_EQ(Refer(Caller("A.jqclass:other.kq"), a)->Cache().linkState, UDClassAPILinkCache::kLinkIsInternal);
}

TEST_F(ClassCallers, AreMarkedWhenItIsAnotherOne)
{
    const TDR pane = Unit("A.jqclass:draw.kq", true)->GetCPTM();
    UDClassAPILinkCache saved{a->Version(), UDClassAPILinkCache::kLinkIsExternal, true, 0, pane};
    struct {
        const char* name;
        void (*change)(UDClassAPILinkCache*);
        bool isMarked;
    } const cases[] = {
        {"same.kq", [](UDClassAPILinkCache*) {}, false},
        {"version.kq", [](UDClassAPILinkCache* cache) { cache->version.build++; }, true},
        {"type.kq", [](UDClassAPILinkCache* cache) { cache->functionType = MethodPane(GetuB(), kTerminalDynamicDispatch); }, true},
        {"member.kq", [](UDClassAPILinkCache* cache) { cache->linkState = UDClassAPILinkCache::kLinkIsInternal; }, true},
        {"access.kq", [](UDClassAPILinkCache* cache) { cache->mayAccess = false; }, true},
    };
    for (const auto& c : cases) {
        UDClassAPILinkCache cache = saved;
        c.change(&cache);
        Gexon* const caller = Caller(c.name);
        Refer(caller, a, cache);
        EXPECT_EQ(WasMarked(caller), c.isMarked) << c.name;
        RecheckKQBaseRefs(caller, true);
        EXPECT_EQ(bool(caller->m_persistFlags1 & kKQBadSubKQLink), c.name == std::string("type.kq")) << c.name << ": only type.kq may make its caller bad";
    }
}

TEST_F(ClassCallers, OfTheParentMayReachTheChild)
{
    Gexon* const override = Unit("B.jqclass:draw.kq", true);
    const KQToUDClassAPILinkRef* const call = Refer(Caller("main.kq"), a);
    UDClassAPILinkCache onlyParent;
    onlyParent.callParentNodes = UDClassAPILinkCache::kAllCallParentNodes;
    const KQToUDClassAPILinkRef* const parentCall = Refer(Caller("other.kq"), a, onlyParent);
    Refer(override, a, onlyParent);
    Refer(Caller("direct.kq"), b);
    EXPECT_EQ(CollectDynamicCallers(API(b)), (std::vector<LinkObj*>{call->GetRefer()}));
    EXPECT_EQ(CollectDynamicCallerRefs(API(b)), (std::vector<LinkRef*>{const_cast<KQToUDClassAPILinkRef*>(call), const_cast<KQToUDClassAPILinkRef*>(parentCall)}));
    EXPECT_TRUE(CollectDynamicCallers(API(a)).empty());
    EXPECT_FALSE(API(b)->HasConsentToPurge());

    IUDClass& classes = *GetClassesForUnits();
    EXPECT_FALSE(classes.OnlyCallsParent(call));
    EXPECT_TRUE(classes.OnlyCallsParent(parentCall));
    std::vector<LinkObj*> overrides;
    classes.GetImpliedAPIRefees(API(a), &overrides);
    EXPECT_EQ(overrides, std::vector<LinkObj*>{API(b)});
    EXPECT_EQ(classes.GetDispatchedKQ(API(b)), override);
}

TEST_F(ClassCallers, BringTheClassAndItGoesWithThem)
{
    {
        const AutoCloseOperation closing(AutoCloseOperation::kDirect);
        EXPECT_EQ(b->RemoveRecurse(), kNoErr);
    }
    ASSERT_FALSE(FindClassLibraryLinkObj(Ident("A.jqclass")));
    Gexon* const caller = Caller("main.kq");
    auto* const ref = new KQToUDClassAPILinkRef(ClassAPIIdentity(Ident("B.jqclass", "/c/B.jqclass"), kAPIMethod, "draw.kq"), ObjectOf(caller));
    EXPECT_EQ(LinkRef::CompleteCreation(ref, nullptr, true), kNoErr);
    ASSERT_TRUE(ref->GetRefee());
    EXPECT_TRUE(FindClassLibraryLinkObj(Ident("A.jqclass")));
    EXPECT_EQ(caller->m_linkObj->RemoveRecurse(), kNoErr);
    EXPECT_FALSE(FindClassLibraryLinkObj(Ident("B.jqclass")));
    EXPECT_FALSE(FindClassLibraryLinkObj(Ident("A.jqclass")));
}

TEST_F(ClassCallers, OfWhatIsntThereStayWithoutIt)
{
    MgErr err = kNoErr;
    LoadState load(a->Identity(), LoadStateFlags::kNoSearch);
    EXPECT_FALSE(LoadAPILinkObj(&err, a->APIs().MakeClassAPIIdentity(kAPIMethod, "none.kq"), &load));
    EXPECT_EQ(err, kNotFoundErr);
    EXPECT_FALSE(LoadAPILinkObj(&err, ClassAPIIdentity(Ident("None.jqclass", "/c/None.jqclass"), kAPIMethod, "draw.kq"), &load));
    EXPECT_EQ(err, kNotFoundErr);
    EXPECT_FALSE(LoadAPILinkObj(nullptr, Ident("draw.kq"), &load));
}

// References to a class's private data: only members of the class may have them if it says so.
TEST_F(ClassCallers, OfDataMayHaveToBeMembers)
{
    struct {
        uint32_t flagsOfA, flagsOfB;
        const char* caller;
        bool isMarked;
    } const cases[] = {
        {0, 0, "1.kq", false},
        {0, kClassRefsToSelfLimited, "2.kq", true},
        {0, kClassRefsToSelfLimited, "B.jqclass:3.kq", false},
        {kClassRefsToSelfLimited, 0, "4.kq", false},
        {kClassRefsToChildrenLimited, kClassRefsToSelfLimited, "B.jqclass:5.kq", true},
        {kClassRefsToChildrenLimited, 0, "A.jqclass:6.kq", false},
    };
    for (const auto& c : cases) {
        for (UDClassLibrary* const library : {a, b})
            library->ClearClassFlags(kClassRefsToSelfLimited | kClassRefsToChildrenLimited);
        a->SetClassFlags(UDClassLibFlag(c.flagsOfA));
        b->SetClassFlags(UDClassLibFlag(c.flagsOfB));
        Gexon* const caller = Caller(c.caller);
        Refer<DataValueRefKQToUDClassAPILinkRef>(caller, b);
        EXPECT_EQ(WasMarked(caller), c.isMarked) << c.caller;
    }
}

// Loading a child loads its parent. If the child is unloaded for lack of memory, the parent must stay loaded: a caller needs it.
class KeptParents : public ClassMembersTest {
protected:
    KeptParents()
    {
        Write("A.jqclass", "", {{"draw.kq", true}});
        Write("B.jqclass", "A.jqclass", {});
        Gexon* const method = Unit("A.jqclass:draw.kq", true, GetuB());
        for (Gexon* const unit : {method, m_caller})
            unit->m_linkObj->AdjustPurgeability(false);
        UDClassAPILinkCache cache;
        cache.functionType = MethodPane(GetiL(), kTerminalDynamicDispatch);
        auto* const ref = new KQToUDClassAPILinkRef(ClassAPIIdentity(Ident("A.jqclass", "/c/A.jqclass"), kAPIMethod, "draw.kq"), ObjectOf(m_caller), cache);
        EXPECT_EQ(LinkRef::CompleteCreation(ref, nullptr, false), kNoErr);
    }

    static MgErr Open(const LinkIdentity& library)
    {
        LoadState load(library, LoadStateFlags::kNoDialog | LoadStateFlags::kNoSearch);
        MgErr err = kNoErr;
        (void)LoadLibraryForRef(&err, library, &load);
        return err;
    }
    // The allocation number `after` fails, then each `thenEach`-th (0: no more). Returns false if no allocation failed.
    bool OpenChildWithoutMemory(int32_t after, int32_t thenEach)
    {
        static thread_local int32_t left = -1, each = 0;
        static thread_local bool hasFailed = false;
        const LinkIdentity child = Ident("B.jqclass", "/c/B.jqclass");
        left = after, each = thenEach, hasFailed = false;
        gAllocRefuseProc = [](size_t) {
            if (left < 0 || left--)
                return false;
            left = each - 1;
            return hasFailed = true;
        };
        (void)Open(child);
        gAllocRefuseProc = nullptr;
        left = -1;
        return hasFailed;
    }
    bool ExpectWholeParent(int32_t after)  // returns false if the parent is no longer loaded
    {
        const UDClassLibrary* const parent = FindClassLibraryLinkObj(Ident("A.jqclass"));
        if (!parent)
            return false;
        EXPECT_TRUE(parent->GetClass()) << after;
        EXPECT_TRUE(m_caller->m_persistFlags1 & kKQBadSubKQLink) << "the method has other terminals, but the caller isn't bad, with no memory after " << after;
        return true;
    }
    void CloseClasses()
    {
        const AutoCloseOperation closing(AutoCloseOperation::kDirect);
        for (const char* const name : {"B.jqclass", "A.jqclass"})
            if (UDClassLibrary* const library = FindClassLibraryLinkObj(Ident(name))) {
                EXPECT_EQ(library->RemoveNoRecurse(), kNoErr);
            }
    }

    Gexon* const m_caller = Unit("main.kq");
};

TEST_F(KeptParents, AreWholeAfterALoadWithoutMemory)
{
    int32_t kept = 0;
    for (int32_t after = 0; OpenChildWithoutMemory(after, 0) && !HasFailure(); after += 5) {
        kept += ExpectWholeParent(after);
        CloseClasses();
    }
    EXPECT_GT(kept, 0);
}

// The engine retries a failed load at once; here the retry lacks memory, too.
TEST_F(KeptParents, AreWholeOnceThereIsMemoryAndSomethingIsOpened)
{
    int32_t kept = 0;
    for (int32_t after = 0; OpenChildWithoutMemory(after, 50) && !HasFailure(); after += 5) {
        EXPECT_EQ(Open(Ident("None.jqclass", "/c/None.jqclass")), kNotFoundErr);
        kept += ExpectWholeParent(after);
        CloseClasses();
    }
    EXPECT_GT(kept, 0);
}

}  // namespace
