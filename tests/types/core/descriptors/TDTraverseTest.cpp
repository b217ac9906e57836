/*
 * Checks how a visitor is led through a tree of descriptors, and the questions that are answered
 * for a whole tree. Branch and LeafOf build the trees, and Note records the type code of each
 * visited node in Visits. A node is visited before its fields, and the visitor's answer decides
 * how the walk continues. Writable visits may also put another descriptor in place of the visited
 * one.
 */
#include "types/core/descriptors/TDTraverse.h"
#include "types/core/descriptors/TDAttributes.h"
#include "types/core/descriptors/TestKinds.h"
#include "types/kinds/containers/TDCluster.h"
#include <gtest/gtest.h>

namespace {
TDImpPtr LeafOf(int32_t code) { return new TestLeaf(code); }
TDImpPtr Branch(std::vector<TDImpPtr> fields) { return new TDClusterImp(std::move(fields)); }
TDImpPtr Tree() { return Branch({LeafOf(1), Branch({LeafOf(2), LeafOf(3)}), LeafOf(4)}); }

struct Visits {
    std::vector<int32_t> codes;
    // No node in these trees has code 0, so the default lets the walk run to its end.
    int32_t answerAt = 0;
    TDTraverseValue answer = 0;
};
TDTraverseValue Note(const TDR& td, void* data)
{
    auto* visits = static_cast<Visits*>(data);
    visits->codes.push_back(td.GetTypeCode());
    return td.GetTypeCode() == visits->answerAt ? visits->answer : kTDTraverseOn;
}
}  // namespace

TEST(Traverse, GoesDepthFirstUntilToldOtherwise)
{
    using Codes = std::vector<int32_t>;
    // Code 0x50 is a branch. The answer 5 at leaf 2 ends the walk and becomes its result, so 3 and
    // 4 are not seen. Skipping leaves out only the fields below a node: at leaf 2 it changes
    // nothing, at the root nothing else is visited.
    const struct {
        int32_t answerAt, answer;
        TDRShouldRecurseProc shouldRecurse;
        int32_t result;
        Codes codes;
    } cases[] = {
        {0, 0, TDRShouldRecurse_Always, 0, {0x50, 1, 0x50, 2, 3, 4}},
        {2, 5, TDRShouldRecurse_Always, 5, {0x50, 1, 0x50, 2}},
        {2, kTDTraverseSkip, TDRShouldRecurse_Always, 0, {0x50, 1, 0x50, 2, 3, 4}},
        {0x50, kTDTraverseSkip, TDRShouldRecurse_Always, 0, {0x50}},
        {0, 0, TDRShouldRecurse_Never, 0, {0x50}},
    };
    for (const auto& c : cases) {
        Visits visits{{}, c.answerAt, c.answer};
        EXPECT_EQ(TDR(Tree()).Traverse(Note, &visits, c.shouldRecurse), c.result);
        EXPECT_EQ(visits.codes, c.codes);
    }
}

TEST(Traverse, WritableVisitReplaces)
{
    const auto replaceTwo = [](TDW& td, void* code, bool& replaced) -> TDTraverseValue {
        // The visitor has to report the exchange through this flag as well as assign the new
        // descriptor.
        replaced = td.GetTypeCode() == *static_cast<int32_t*>(code);
        if (replaced)
            td = TDW(LeafOf(9));
        return kTDTraverseOn;
    };
    TDW tree(Tree());
    int32_t code = 2;
    EXPECT_EQ(tree.Traverse(replaceTwo, &code, TDWShouldRecurse_Always), 0);
    Visits visits;
    tree.View().Traverse(Note, &visits, TDRShouldRecurse_Always);
    EXPECT_EQ(visits.codes, (std::vector<int32_t>{0x50, 1, 0x50, 9, 3, 4}));

    code = 0x50;
    // The root has no parent to hold the replacement, so the handle itself must end up with the
    // new leaf.
    EXPECT_EQ(tree.Traverse(replaceTwo, &code, TDWShouldRecurse_Always), 0);
    EXPECT_EQ(tree.GetTypeCode(), 9);
}

TEST(Traverse, WritableVisitSeesNoCheckedInDescriptor)
{
    TDW tree(Branch({CheckedIn(LeafOf(1)), LeafOf(2)}));
    std::vector<int32_t> codes;
    const auto note = [](TDW& td, void* codes, bool&) -> TDTraverseValue {
        static_cast<std::vector<int32_t>*>(codes)->push_back(td.GetTypeCode());
        return kTDTraverseOn;
    };
    tree.Traverse(note, &codes, TDWShouldRecurse_Always);
    // The checked-in field is still visited, but through an empty handle, hence 255.
    EXPECT_EQ(codes, (std::vector<int32_t>{0x50, 255, 2}));
}

TEST(Traverse, AnswersForTheWholeTree)
{
    // This pointer stays outside the tree, so changes to the leaf are made after the tree is built
    // and must be seen from its root.
    const TDImpPtr inner = LeafOf(2);
    const TDR tree(Branch({LeafOf(1), Branch({inner})}));
    // Only the address matters here: it does not point to a real context and must not be read
    // through.
    const auto* context = reinterpret_cast<const JQContext*>(&inner);
    EXPECT_FALSE(tree.HoldsContext());
    EXPECT_FALSE(tree.ContainsTypedef());
    EXPECT_EQ(TDRGetContextIfAvailable(tree), nullptr);

    inner->SetContext(reinterpret_cast<const JQContext*>(UINTPTR_MAX));  // shared by all contexts
    EXPECT_EQ(TDRGetContextIfAvailable(tree), nullptr);
    inner->SetContext(context);
    inner->SetTypedefAttr(new TDTypedefImp(0));
    EXPECT_TRUE(tree.HoldsContext());
    EXPECT_TRUE(tree.ContainsTypedef());
    EXPECT_EQ(TDRGetContextIfAvailable(tree), context);

    // The call on the root has to reach the leaf two levels down.
    tree.SetContextRecursive(nullptr);
    EXPECT_FALSE(tree.HoldsContext());
}
