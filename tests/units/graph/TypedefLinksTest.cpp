#include "types/core/TypeTransforms.h"
#include "types/core/descriptors/TDAttributes.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDString.h"
#include "units/graph/LinkedUnits.h"
#include "units/graph/TypedefLinks.h"

namespace {

TDR Definition(const std::string& name, const TDR& type)
{
    TDW named = type.CloneOrCheckOut();
    EXPECT_EQ(named.SetTypedef(TDRTypedef(NameOf(name), 0)), kNoErr);
    return named.CheckIn();
}

TDR Cluster(std::initializer_list<TDR> elements)
{
    TDWCluster cluster(nullptr);
    for (const TDR& element : elements)
        cluster << element;
    return TDRCluster(cluster);
}

// An object that uses type definitions, but isn't a unit.
class Owner final : public TestObj, public AbstractNonKQNonHeapTypedefReferHelper {
public:
    explicit Owner(const TDR& type) : TestObj(Ident("Owner")), m_type(type)
    {
        EXPECT_EQ(CompleteCreation(this, nullptr), kNoErr);
        RecreateTypedefLinkRefs();
    }
    AbstractNonKQNonHeapTypedefReferHelper* GetNonKQNonHeapTypedefReferHelper() override { return this; }
    LinkObj* GetLinkObj() const override { return const_cast<Owner*>(this); }
    TDR GetTDR() const override { return m_type; }
    void UpdateTDR(const TDR& type) override { m_type = type; }
    void CreateTypedefLinkRef(const LinkIdentity& typedefKQ, const TDR& type) override
    {
        EXPECT_EQ(LinkRef::CompleteCreation(new NonKQNonHeapToTypedefLinkRef(typedefKQ, this, type), nullptr, false), kNoErr);
    }
    NonKQNonHeapToTypedefLinkRef* Ref(int32_t index) { return static_cast<NonKQNonHeapToTypedefLinkRef*>(GetRefs().At(index)); }

private:
    TDR m_type;
};

class TypedefLinksTest : public LinkedUnits {
protected:
    Gexon* Control(const std::string& name, const TDR& type, KQPersistFlags1 flags = kKQTypedef)
    {
        Gexon* const unit = CreateKQOfKind(kControlKQ, Ident(name), nullptr);
        unit->m_persistFlags1 = flags;
        unit->GetCPTM() = Definition(name, type);
        MgErr err = kNoErr;
        EXPECT_TRUE(CreateKQLinkObj(&err, nullptr, unit, kControlKQLinkObjType, unit->m_identity, false)) << err;
        return unit;
    }
};

}  // namespace

TEST_F(TypedefLinksTest, TheOwnerGetsTheDefinitionAsItIsNow)
{
    auto* const owner = new Owner(Cluster({Definition("Outer", Cluster({Definition("Inner", GetBoolTD())})), GetBoolTD()}));
    ASSERT_EQ(owner->GetRefs().Count(), 2);  // the inner type definition counts, too
    EXPECT_TRUE(owner->HasBrokenTypedefRefs(owner));
    const TDR newInner = Definition("Inner", GetStringTD());
    Control("Inner", GetStringTD());
    Control("Outer", Cluster({newInner}));
    EXPECT_FALSE(owner->HasBrokenTypedefRefs(owner));
    EXPECT_TRUE(owner->NeedsUpdateFromTypedefLinkRefs());
    owner->UpdateFromTypedefLinkRefsCore();
    EXPECT_EQ(owner->GetTDR().CmpTD(Cluster({Definition("Outer", Cluster({newInner})), GetBoolTD()}), kCmpInnerLabels), 0u);
    EXPECT_TRUE(owner->Ref(0)->GetRefee());
}

TEST_F(TypedefLinksTest, AControlThatIsNoDefinitionLeavesTheTypeWithoutItsName)
{
    auto* const owner = new Owner(Definition("Control", GetBoolTD()));
    Control("Control", GetStringTD(), KQPersistFlags1());
    EXPECT_TRUE(owner->NeedsUpdateFromTypedefLinkRefs());
    EXPECT_FALSE(owner->Ref(0)->GetTypedefType().IsTypedef());
    EXPECT_TRUE(owner->Ref(0)->GetTypedefType().IsBool());
}

TEST_F(TypedefLinksTest, FollowsANewName)
{
    Gexon* const control = Control("Old", GetBoolTD());
    auto* const owner = new Owner(Definition("Old", GetBoolTD()));
    EXPECT_EQ(control->m_linkObj->UpdateName(Ident("New"), LinkObj::kRefsFollow), kNoErr);
    EXPECT_TRUE(owner->Ref(0)->GetTypedefType().GetTypedef().GetQualifiedName().Equals(NameOf("New")));
}
