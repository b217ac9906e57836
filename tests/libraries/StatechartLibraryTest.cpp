#include "libraries/StatechartLibrary.h"
#include "linker/TestGraph.h"

namespace {

constexpr QuadChar kOrdinary = MakeQuadChar("LBKQ");

// The least that an ordinary library, its items and their references are.
struct Library : TestObj {
    using TestObj::TestObj;
    virtual QuadChar PersistentGUIDToLibItemType(const JQGuidType&) const { return kOrdinary; }
};

struct Item {
    explicit Item(Library* its) : library(its) {}
    virtual ~Item() = default;
    virtual bool InheritsFrom(QuadChar type) const { return type == kOrdinary; }
    virtual QuadChar GetType() const = 0;
    virtual TestRef* GetLinkRef() const = 0;
    virtual void SetLinkRef(TestRef* ref) = 0;
    virtual void ForgetLinkRef() = 0;
    virtual MgErr InitLinkRef(LoadState* load, const LinkIdentity& unit, int32_t createOrLoad) = 0;
    Library* library;
};

struct LibToKQRef : TestRef {
    LibToKQRef(Item* its, const LinkIdentity& unit) : TestRef(unit, its->library), item(its) { consents = true; }
    ~LibToKQRef() override { item->ForgetLinkRef(); }
    virtual MgErr PossiblyLoadRefeeIfReferComplete(LoadState* load) { return LoadRefee(load); }
    MgErr NewlyAdded(int32_t createOrLoad) { return createOrLoad; }
    Item* item;
};

using StatechartLibrary = JQStatechartLinkObjOf<Library>;
using StatechartItem = JQStatechartKQItemOf<Item, TestRef, LibToKQRef>;

}  // namespace

class StatechartLibraryTest : public LinkGraphTest {};

TEST_F(StatechartLibraryTest, KnowsItsItemsByTheirGuid)
{
    auto* const library = new StatechartLibrary(Ident("Chart"));
    ASSERT_EQ(LinkObj::CompleteCreation(library, nullptr), kNoErr);
    JQGuidType guid;
    ASSERT_EQ(ParseGUIDText("FB056C2D-833C-414C-8330-397F164A5211", &guid), kNoErr);
    EXPECT_EQ(library->PersistentGUIDToLibItemType(guid), kStatechartItemType);
    guid.data4[7]++;
    EXPECT_EQ(library->PersistentGUIDToLibItemType(guid), kOrdinary);
    EXPECT_TRUE(library->Is(MakeQuadChar("JQSC")));
    EXPECT_TRUE(library->InheritsFrom(kTestObj));
}

TEST_F(StatechartLibraryTest, KeepsItsUnitsWithoutLoadingThem)
{
    auto* const library = new StatechartLibrary(Ident("Chart"));
    ASSERT_EQ(LinkObj::CompleteCreation(library, nullptr), kNoErr);
    auto item = std::make_unique<StatechartItem>(library);
    LoadState load(Ident("Chart"), LoadStateFlags::kNoDialog);
    EXPECT_EQ(item->InitLinkRef(&load, Ident("Step"), 1), 1);
    TestRef* const ref = item->GetLinkRef();
    ASSERT_TRUE(ref);
    EXPECT_TRUE(ref->Is(MakeQuadChar("S2KQ")));
    EXPECT_EQ(ref->loads, 0);
    EXPECT_FALSE(ref->GetRefee());
    EXPECT_FALSE(ref->ConsentsToPurgeRefee());

    TestObj* const unit = TestObj::Make("Step");
    EXPECT_EQ(ref->GetRefee(), unit);
    unit->Break(true);
    EXPECT_FALSE(library->IsBad());
    item.reset();
    EXPECT_EQ(library->GetRefs().Count(), 0);
}
