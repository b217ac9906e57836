/*
 * Checks which overload of Visit a type ends up in. A visitor overrides a few overloads, and a
 * call for a more special kind passes from parent to parent until it meets one of them. The
 * visitors here record what reached them, and the tests call Visit directly or let Accept choose
 * between the writable and the read-only form.
 */
#include "types/core/descriptors/TDVisitor.h"
#include "types/core/descriptors/TestKinds.h"
#include <gtest/gtest.h>

namespace {
// Casts to the given class. Any reference to a type is one word, so no real objects of these kinds are needed.
template <class To> To& As(TDR& td) { return reinterpret_cast<To&>(td); }

// Overriding one Visit hides the other overloads of the base class, so each visitor brings them
// back with a using declaration.
class PlainVisitor : public TDVisitor {
public:
    using TDVisitor::Visit;
    void Visit(const TDR& td) override { m_plain.push_back(td.GetTypeCode()); }

    std::vector<int32_t> m_plain;
};

class ContainerVisitor : public PlainVisitor {
public:
    using PlainVisitor::Visit;
    void Visit(const TDRMultiContainer&) override { m_containers++; }

    int32_t m_containers = 0;
};
}  // namespace

TEST(TDVisitor, EveryKindEndsAtPlainDescriptor)
{
    TDR td(new TestLeaf(7));
    PlainVisitor visitor;
    int32_t kinds = 0;
#define TD_VISIT(kind, parent) \
    kinds++;                   \
    visitor.Visit(As<const TDR##kind>(td)); \
    visitor.Visit(As<TDW##kind>(td));
    TD_DESCRIPTOR_KINDS(TD_VISIT)
    EXPECT_EQ(visitor.m_plain, std::vector<int32_t>(2 * kinds, 7));

    // These kinds don't end at the plain descriptor, so nothing may be recorded for them.
    visitor.m_plain.clear();
    TD_OMID_KINDS(TD_VISIT)
#undef TD_VISIT
    EXPECT_TRUE(visitor.m_plain.empty());
}

TEST(TDVisitor, StopsAtNearestOverride)
{
    TDR td(new TestLeaf(7));
    ContainerVisitor visitor;
    visitor.Visit(As<const TDRCluster>(td));
    visitor.Visit(As<TDWCluster>(td));
    // A function also counts as a container with several elements, while the array below goes on
    // to the plain descriptor.
    visitor.Visit(As<const TDRFunction>(td));
    EXPECT_EQ(visitor.m_containers, 3);
    visitor.Visit(As<const TDRArray>(td));
    EXPECT_EQ(visitor.m_containers, 3);
    EXPECT_EQ(visitor.m_plain.size(), 1u);
}

TEST(TDVisitor, CheckedInDescriptorIsShownReadOnly)
{
    struct SideVisitor : PlainVisitor {
        using PlainVisitor::Visit;
        void Visit(TDW& td) override { m_writable += td.IsValid(); }
        int32_t m_writable = 0;
    } visitor;
    const TDImpPtr td = new TestLeaf(7);
    EXPECT_EQ(TDR(td).Accept(&visitor), 1);
    EXPECT_EQ(visitor.m_writable, 1);
    EXPECT_TRUE(visitor.m_plain.empty());
    EXPECT_EQ(TDR(CheckedIn(td)).Accept(&visitor), 1);
    EXPECT_EQ(visitor.m_writable, 1);
    EXPECT_EQ(visitor.m_plain.size(), 1u);
    // An empty reference calls no Visit, and Accept tells so by returning 0.
    EXPECT_EQ(TDR().Accept(&visitor), 0);
    // The temporary references have all released the type, and `td` is its only owner again.
    EXPECT_EQ(td->RefCount(), 1);
}
