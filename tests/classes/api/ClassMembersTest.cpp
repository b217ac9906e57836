// Which unit a class uses for a method: its own, or that of the nearest ancestor.
#include "classes/api/ClassMembersTesting.h"

namespace {

// A has the method and B overrides it. C is a child of B, and D a child of A.
class ClassFamily : public ClassMembersTest {
protected:
    // Parents are written before their children. Loading C has to bring in B and A as well, since
    // both are reached only through parent pointers. A failed load leaves null pointers here,
    // which SetUp reports.
    ClassFamily()
    {
        // The true flag makes calls of draw.kq dispatched. help.kq has no flag and so gets no
        // entry point.
        Write("A.jqclass", "", {{"draw.kq", true}, {"help.kq"}});
        Write("B.jqclass", "A.jqclass", {{"draw.kq", true}});
        Write("C.jqclass", "B.jqclass", {});
        Write("D.jqclass", "A.jqclass", {});
        c = LoadClass("C.jqclass");
        d = LoadClass("D.jqclass");
        b = c ? c->GetParentClassLibrary() : nullptr;
        a = b ? b->GetParentClassLibrary() : nullptr;
    }
    // The checks are here because a fatal assertion can't be used in a constructor. b needs no
    // check of its own: a is null whenever b is.
    void SetUp() override { ASSERT_TRUE(a && d && API(a) && API(b) && API(c) && API(d)) << m_err; }
    // Lists the unit that each class would run for draw.kq, in the order A, B, C, D. Each of the
    // four must still have that entry point, or a null pointer is dereferenced.
    std::vector<Gexon*> Units() const { return {API(a)->GetKQ(), API(b)->GetKQ(), API(c)->GetKQ(), API(d)->GetKQ()}; }
    using List = std::vector<Gexon*>;

    UDClassLibrary *a, *b, *c, *d;
};

TEST_F(ClassFamily, EntryPointsFormATree)
{
    EXPECT_EQ(API(a)->GetParentAPI(), nullptr);
    EXPECT_EQ(API(b)->GetParentAPI(), API(a));
    EXPECT_EQ(API(c)->GetParentAPI(), API(b));
    EXPECT_EQ(API(d)->GetParentAPI(), API(a));
    EXPECT_EQ(GetEldestAPI(API(c)), API(a));
    EXPECT_FALSE(API(a, kAPIMethod, "help.kq")) << "a unit that isn't called by dispatch has an entry point";
    // Entry points for private data aren't chained: A and B both have one, but B's has no parent.
    ASSERT_TRUE(API(a, kAPIPrivateData, ""));
    EXPECT_EQ(API(b, kAPIPrivateData, "")->GetParentAPI(), nullptr);
}

TEST_F(ClassFamily, InheritsUntilItOverrides)
{
    // B declares draw.kq itself, so B and C show no unit while B's isn't loaded. They must not
    // borrow A's, which D does use.
    Gexon* const ofA = Unit("A.jqclass:draw.kq", true);
    EXPECT_EQ(Units(), (List{ofA, nullptr, nullptr, ofA}));
    Gexon* const ofB = Unit("B.jqclass:draw.kq", true);
    EXPECT_EQ(Units(), (List{ofA, ofB, ofB, ofA}));
    // A class's own unit counts as overriding it, and so does a descendant's. An ancestor's unit
    // doesn't, hence the last check.
    EXPECT_TRUE(API(a)->IsOverriddenBy(ofB->m_linkObj));
    EXPECT_TRUE(API(a)->IsOverriddenBy(ofA->m_linkObj));
    EXPECT_FALSE(API(b)->IsOverriddenBy(ofA->m_linkObj));

    // Each unload clears just the classes that used the unit: first A and D, then B and C.
    Unload(ofA);
    EXPECT_EQ(Units(), (List{nullptr, ofB, ofB, nullptr}));
    Unload(ofB);
    EXPECT_EQ(Units(), (List{nullptr, nullptr, nullptr, nullptr}));
}

TEST_F(ClassFamily, FallsBackToItsParent)
{
    Gexon* const ofA = Unit("A.jqclass:draw.kq", true);
    Unit("B.jqclass:draw.kq", true);
    EXPECT_EQ(Member(b, "draw.kq")->Delete(true), kNoErr);
    // B's unit is still in memory at this point, but B no longer has the member. After the refresh
    // B and C must therefore lead to A's unit.
    EXPECT_EQ(b->APIs().RefreshClassAPIs(nullptr), kNoErr);
    EXPECT_EQ(Units(), (List{ofA, ofA, ofA, ofA}));
}

TEST_F(ClassFamily, ClassesListTheirMembers)
{
    Gexon* const draw = Unit("A.jqclass:draw.kq", true);
    Gexon* const help = Unit("A.jqclass:help.kq");
    EXPECT_EQ(a->GetClass()->FindMemberKQ(4, "help.kq"), help);
    EXPECT_EQ(a->GetClass()->FindMemberKQ(3, "draw.kq"), draw);
    EXPECT_EQ(a->GetClass()->ConfirmLists(kAllMembers), kNoErr);
    // Unloading a unit must also take it off the lists of its class, or the lookup would return a
    // dangling pointer.
    Unload(help);
    EXPECT_EQ(a->GetClass()->FindMemberKQ(4, "help.kq"), nullptr);
}

TEST_F(ClassFamily, NewNamesReachThoseWhoInherit)
{
    Gexon* const ofA = Unit("A.jqclass:draw.kq", true);
    Gexon* const ofB = Unit("B.jqclass:draw.kq", true);
    // Renaming A's unit renames the entry point in A and in those who inherit it. B ends up with
    // two: paint.kq inherited from A, and its own draw.kq.
    EXPECT_EQ(ofA->m_linkObj->UpdateName(Ident("A.jqclass:paint.kq", "/c/paint.kq"), LinkObj::kRefsFollowFlagged), kNoErr);
    ASSERT_TRUE(API(a, kAPIMethod, "paint.kq"));
    EXPECT_FALSE(API(a));
    for (const UDClassLibrary* const library : {a, b, c, d}) {
        ASSERT_TRUE(API(library, kAPIMethod, "paint.kq")) << library->Identity().GetDelimitedName();
        EXPECT_EQ(API(library, kAPIMethod, "paint.kq")->GetKQ(), ofA);
    }
    ASSERT_TRUE(API(b));
    EXPECT_EQ(API(b)->GetKQ(), ofB) << "the child class must use its own method";
    // No ancestor has a draw.kq any more, so B's entry point is now the eldest of its name.
    EXPECT_EQ(API(b)->GetParentAPI(), nullptr);
}

TEST_F(ClassFamily, NewNamesAreNotForThoseWhoOverride)
{
    // Here the entry point itself is renamed, with no units loaded. D follows A to the new name,
    // while B and C stay with B's draw.kq.
    const LinkIdentity paint = a->APIs().MakeClassAPIIdentity(kAPIMethod, "paint.kq");
    EXPECT_EQ(API(a)->UpdateName(paint, LinkObj::kRefsFollowFlagged), kNoErr) << "renaming failed while no unit is in memory";
    EXPECT_TRUE(API(b) && API(c)) << "child classes that have their own method must keep its name";
    EXPECT_FALSE(API(d));
    EXPECT_TRUE(API(d, kAPIMethod, "paint.kq"));
}

TEST_F(ClassFamily, NewMembersAreForChildrenThatMayCallThem)
{
    // The first pair is spelled out so that the type of the list can be deduced from it. C is the
    // class that is checked, so a new member has to pass through B to get there.
    for (const auto& [scope, reaches] : {std::pair(LibraryItem::kPublic, true), {LibraryItem::kPrivate, false}, {LibraryItem::kProtected, true}, {LibraryItem::kCommunity, false}}) {
        const std::string name = "new" + std::to_string(scope) + ".kq";
        auto item = std::make_unique<MemberKQItem>(a, KQItemID);
        // The library owns the item once it has been moved, so the plain pointer is taken first
        // and stays usable afterwards.
        MemberKQItem* const member = item.get();
        member->Facts().isStatic = false;
        EXPECT_EQ(member->SetScope(scope), kNoErr);
        a->Contents().AddChild(std::move(item));
        LoadState load(a->Identity(), LoadStateFlags::kNoSearch);
        EXPECT_EQ(member->InitLinkRef(&load, Ident("A.jqclass:" + name), UDClassLibToKQLinkRef::kCreated), kNoErr);
        EXPECT_TRUE(API(a, kAPIMethod, name.c_str()));
        EXPECT_EQ(API(c, kAPIMethod, name.c_str()) != nullptr, reaches) << scope;
    }
}

}  // namespace
