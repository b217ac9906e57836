/*
 * Tests a class manager through a small subclass that can make classes on demand. The cases cover
 * finding and removing classes, ancestors and cycles, hidden classes, events, missing names and
 * walks over the parents. Most of them build a small family with the fixture's Add, which
 * registers a class by its id and then links it to its parents, so parents are added before their
 * children. The services are declared before the manager, so they start before it and end after
 * it.
 */
#include "objects/OMClassMgr.h"
#include "objects/StartedClasses.h"
#include "objects/SimpleClassMgrs.h"
#include "support/DebugLines.h"
#include "types/kinds/refnums/TDSessionDAZu.h"

// Manages classes whose kinds libraries define. Their names tell them apart.
class ClassesOfKind final : public OMClassMgr {
public:
    MgErr Init() override { return kNoErr; }
    using OMClassMgr::EqualsKind;
    // Overriding one overload hides the others of the base class, so the using-declarations here
    // keep those callable.
    bool EqualsKind(RefnumKind kind) const override { return kind == kRefUserDefined; }
    using OMClassMgr::AddClass;
    MgErr AddClass(const TDROMId& id, const std::string& name, const std::string& localName, const std::string& dataName) override
    {
        return AddMissingClass<OMClass>(id, name, localName, dataName);
    }
    MgErr CreateCacheForId(const TDROMId& id) override
    {
        // Counts the requests, so that a test can see whether FindClass asked for a class at all.
        // Returning kNoErr without making anything is allowed; FindClass then returns null.
        asked++;
        return makes ? AddClass(id, "made", "", "") : kNoErr;
    }
    bool makes = false;
    int32_t asked = 0;
};

// Kind and library are the same for all ids in these tests, so two ids differ only if their names
// do.
static TDROMId Id(const std::string& name) { return TDRUserDefinedDAZu(kRefUserDefined, "Test", name.c_str()); }

class OMClassMgrTest : public testing::Test {
protected:
    // Links the parents in the order given, which the tests rely on: the first one is what
    // GetFirstParentId returns, and walks begin with the last.
    OMClass* Add(const std::string& name, std::initializer_list<const char*> parents = {}, int32_t mark = kOMDerives)
    {
        EXPECT_EQ(m_mgr.AddClass(Id(name), name, "", ""), kNoErr);
        for (const char* parent : parents)
            EXPECT_EQ(m_mgr.AddParentForClassId(Id(name), Id(parent), OMParentMark(mark)), kNoErr);
        return m_mgr.FindClass(Id(name));
    }

    const StartedClasses m_services;
    ClassesOfKind m_mgr;
};

TEST_F(OMClassMgrTest, FindsAndMakesClassesByTheirIds)
{
    // Starts with a value that FindClass doesn't give, so the 0 below shows that it sets created
    // even for an empty id.
    int32_t created = 7;
    EXPECT_EQ(m_mgr.FindClass(TDROMId(), nullptr, &created), nullptr);
    EXPECT_EQ(created, 0);
    OMClass* const a = Add("A");
    const int32_t asked = m_mgr.asked;
    EXPECT_EQ(m_mgr.FindClass(Id("a"), nullptr, &created), a);  // names of classes ignore case
    EXPECT_EQ(created, 0);
    EXPECT_EQ(m_mgr.asked, asked);

    // The class isn't made, yet created is 1: it tells that making the class was tried, not that
    // it worked.
    EXPECT_EQ(m_mgr.FindClass(Id("B"), nullptr, &created), nullptr);
    EXPECT_EQ(created, 1);
    m_mgr.makes = true;
    OMClass* const b = m_mgr.FindClass(Id("B"), nullptr, &created);
    ASSERT_TRUE(b);
    EXPECT_EQ(b->GetDataName(), "made");
    EXPECT_EQ(created, 1);

    // Must be off before the search below, or FindClass would have the removed class made again.
    m_mgr.makes = false;
    EXPECT_EQ(m_mgr.RemoveClass(b), kNoErr);
    EXPECT_EQ(m_mgr.FindClass(Id("B")), nullptr);
    EXPECT_EQ(m_mgr.RemoveClass(b), kArgErr);
    EXPECT_EQ(m_mgr.AddClass(TDROMId(), "", "", ""), kArgErr);
}

TEST_F(OMClassMgrTest, KnowsAncestorsAndRefusesCycles)
{
    Add("Top");
    OMClass* const left = Add("Left", {"Top"});
    Add("Right");
    OMClass* const child = Add("Child", {"Left", "Right"});
    for (const char* ancestor : {"Top", "Left", "Right"})
        EXPECT_TRUE(m_mgr.IsParent(Id(ancestor), Id("Child"))) << ancestor;
    // A class isn't its own ancestor, ancestry doesn't work in reverse or between siblings, and
    // unknown names on either side simply give false.
    for (const auto& [ancestor, cls] : {std::pair("Child", "Child"), {"Child", "Top"}, {"Right", "Left"}, {"None", "Child"}, {"Top", "None"}})
        EXPECT_FALSE(m_mgr.IsParent(Id(ancestor), Id(cls))) << ancestor << " of " << cls;

    EXPECT_EQ(m_mgr.AddParentForClassId(Id("Child"), Id("Top"), kOMDerives), kNoErr);  // Child already descends from Top, so nothing is added
    EXPECT_EQ(child->ParentList()->Count(), 2);
    DebugLines lines;
    EXPECT_EQ(m_mgr.AddParentForClass(child, child, kOMDerives), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{3, "OMClassMgr::AddParentForClass : omCPtr != omParent"}}));
    EXPECT_EQ(m_mgr.AddParentForClassId(Id("Top"), Id("Child"), kOMDerives), kArgErr);

    TDROMId parent;
    EXPECT_EQ(m_mgr.GetFirstParentId(Id("Child"), &parent), kNoErr);
    EXPECT_TRUE(IsSameOMId(parent, Id("Left")));
    // parent still contains the id of Left here, so the check below shows that a class without
    // parents clears it and reports no error.
    EXPECT_EQ(m_mgr.GetFirstParentId(Id("Top"), &parent), kNoErr);
    EXPECT_FALSE(parent);
    OMClass* root = nullptr;
    // Child has two ancestors without parents, Top and Right. The root is Top, the one reached
    // through its first parent, Left.
    EXPECT_EQ(OMClassMgr::GetRootClass(child, &root), kNoErr);
    EXPECT_EQ(root, m_mgr.FindClass(Id("Top")));

    OMRefList<OMClass*> children;
    EXPECT_EQ(m_mgr.GetChildren(left, &children), kNoErr);
    ASSERT_EQ(children.Count(), 1);
    EXPECT_EQ(children.At(0), child);
}

TEST_F(OMClassMgrTest, HiddenClassesAreListedNowhere)
{
    OMClass* const top = Add("Top");
    OMClass* const hidden = Add("Hidden", {"Top"});
    OMClass* const child = Add("Child", {"Hidden"});
    hidden->flags = OMClass::kHidden;
    // Hidden is skipped and the search goes on to its parent. A class doesn't count as its own
    // ancestor, so Top has none, though it is visible itself.
    EXPECT_EQ(child->LowestVisibleAncestor(), top);
    EXPECT_EQ(top->LowestVisibleAncestor(), nullptr);
    OMRefList<OMClass*> visible;
    EXPECT_EQ(m_mgr.GetClassList(&visible), kNoErr);
    EXPECT_EQ(visible.Count(), 2);
}

static OMEvent* AddEvent(OMClass* cls, const char* name, int32_t code)
{
    // The reference held here is given up on return. The pointer that is returned stays good only
    // because the class keeps a reference of its own.
    const AutoRelease<OMEvent> event(new OMRCEvent(name, code));
    EXPECT_EQ(cls->AddEvent(event), kNoErr);
    return event;
}

TEST_F(OMClassMgrTest, EventsAreInheritedUnlessAClassOnlyImplements)
{
    OMClass *const parent = Add("Parent"), *const interface = Add("Interface"), *const child = Add("Child", {"Parent"});
    EXPECT_EQ(m_mgr.AddParentForClass(child, interface, kOMImplements), kNoErr);
    EXPECT_TRUE(child->HasMarkedParent());
    OMEvent* const inherited = AddEvent(parent, "x", 1);
    AddEvent(child, "y", 1);
    AddEvent(interface, "z", 2);
    // Child has an event with code 1 too, but the one from Parent is found first. The event with
    // code 2 isn't found, because Child only implements Interface.
    EXPECT_EQ(child->FindEvent(1), inherited);
    EXPECT_EQ(child->FindEvent(2), nullptr);
    const AutoRelease<OMClass> withoutEvents(new OMClass(true));
    EXPECT_EQ(withoutEvents->AddEvent(inherited), kArgErr);
}

TEST(OMEventList, SortsByNameAndKeepsEqualNamesInOrder)
{
    OMEventList events;
    for (const char* name : {"A", "b", "a", "ab", "B"}) {
        const AutoRelease<OMEvent> event(new OMRCEvent(name, 0));
        ASSERT_EQ(events.InsertSorted(event), kNoErr);
    }
    std::string order;
    for (int32_t i = 0; i < events.Count(); i++)
        order += events.At(i)->GetName() + " ";
    // Case is ignored in sorting, and a new name goes behind those equal to it: "a" comes after
    // "A", and "B" after "b", as they were added.
    EXPECT_EQ(order, "A a ab b B ");
}

TEST(OMNames, MissingNamesComeFromTheOthers)
{
    // A missing name is taken from the data name, and a missing local or data name from the name:
    // without a name, "l" and "d" give "d l d".
    struct { const char *name, *local, *data; std::string expected; } cases[] = {
        {"n", "", "", "n n n"}, {"", "", "d", "d d d"}, {"n", "l", "d", "n l d"}, {"", "l", "d", "d l d"}};
    for (const auto& c : cases) {
        const OMNames names(c.name, c.local, c.data);
        EXPECT_EQ(names.name + " " + names.localName + " " + names.dataName, c.expected);
    }
}

// The last parent is visited first. A visit that returns 0 ends the whole walk.
TEST_F(OMClassMgrTest, AWalkCanBeStopped)
{
    struct Walk : OMClass::Visitor {
        // Adds the name when a class is entered; PostVisit adds a dot, the name and the result
        // when it is left. In "CB.B1A.A1.C1", C is entered, B and then A are entered and left, and
        // C is left last. If B stops the walk, A is never entered and C is left with 0.
        int32_t PreVisit(OMClass* cls) override { return road += cls->GetName(), cls->GetName() != stop; }
        void PostVisit(OMClass* cls, int32_t result) override { road += "." + cls->GetName() + std::to_string(result); }
        std::string stop, road;
    };
    Add("A");
    Add("B");
    OMClass* const c = Add("C", {"A", "B"});
    for (const auto& [stop, road] : {std::pair("", "CB.B1A.A1.C1"), {"C", "C.C0"}, {"B", "CB.B0.C0"}}) {
        Walk walk;
        walk.stop = stop;
        EXPECT_EQ(c->Accept(&walk), *stop == 0);
        EXPECT_EQ(walk.road, road);
    }
}

TEST_F(OMClassMgrTest, SearchesEachAncestorOnce)
{
    // The family has only 122 classes. A search that followed every way separately would not end
    // in any useful time, and the searches for Stranger and for the event can't stop early, since
    // they find nothing.
    constexpr int32_t kSteps = 40;  // two ways at each step: 2 to the 40th ways in all
    Add("Step 0");
    Add("Stranger");
    for (int32_t i = 1; i <= kSteps; i++) {
        const std::string below = "Step " + std::to_string(i - 1), left = "Left " + std::to_string(i), right = "Right " + std::to_string(i);
        Add(left, {below.c_str()});
        Add(right, {below.c_str()});
        Add("Step " + std::to_string(i), {left.c_str(), right.c_str()});
    }
    const TDROMId last = Id("Step " + std::to_string(kSteps));
    EXPECT_TRUE(m_mgr.IsParent(Id("Step 0"), last));
    EXPECT_FALSE(m_mgr.IsParent(Id("Stranger"), last));
    EXPECT_FALSE(m_mgr.IsParent(Id("Nobody"), last));
    EXPECT_EQ(m_mgr.FindClass(last)->FindEvent(1), nullptr);
}
