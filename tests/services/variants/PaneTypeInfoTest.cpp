/*
 * Checks that a pane type put together from flags, terminal types, a time and single bits can be
 * taken apart again. Get() writes into the fixture's members, so the tests call it and then look
 * at those. The last test follows the lists of dependent terminals through failing allocations and
 * ends with a type that is no pane, where the outputs must be reset.
 */
#include "core/times/Clock.h"
#include "services/variants/HeldTypes.h"
#include "support/FailingMemory.h"
#include "types/kinds/containers/TDFunction.h"

namespace {
struct PaneTypeInfo : testing::Test {
    MgErr Get()
    {
        return GVariantTDR_GetKQInfo(&pane, &pattern, &variant, &time, &flags, &terminals, &bits[0], &bits[1], &bits[2], &bits[3], &thralls);
    }

    AlignedTypes types;
    // Starts as a number, so ModifyKQ has to replace the type and not just edit a pane.
    HeldType pane{GetiL()};
    int16_t pattern = -1;
    uint16_t variant = 99;
    ATime128 time{5.0};
    // No bit can be 9, so an output that was not written shows.
    uint8_t bits[4] = {9, 9, 9, 9};
    HeldArray<uint32_t> flags;
    HeldArray<JqVariant*> terminals;
    HeldArray<ThrallList> thralls;
};
}  // namespace

TEST_F(PaneTypeInfo, GivesBackWhatWasPutTogether)
{
    HeldArray<uint32_t> newFlags{kTerminalRequired, kTerminalOutput};
    HeldArray<JqVariant*> newTypes{NewVariant(GetfD()), nullptr};
    const ATime128 changed(1000.25);
    ASSERT_EQ(GVariantTDR_ModifyKQ(&pane, 4815, 10, &changed, &newFlags, &newTypes, 0, 0, 0, 1), kNoErr);
    ASSERT_EQ(Get(), kNoErr);
    EXPECT_EQ(pattern, 4815);
    // The variant is not kept as given: 10 went in and 2 comes back.
    EXPECT_EQ(variant, 2);
    EXPECT_EQ(time, changed);
    EXPECT_EQ(bits[2], 0);
    EXPECT_EQ(bits[3], 1);
    ASSERT_EQ(flags.Count(), 2);
    EXPECT_EQ(flags.At(1), kTerminalOutput);
    ASSERT_EQ(terminals.Count(), 2);
    EXPECT_EQ(terminals.At(0)->GetType(), GetfD());
    // One entry for each terminal, with a null list where nothing depends on it.
    ASSERT_EQ(thralls.Count(), 2);
    EXPECT_EQ(thralls.At(0).terminals, nullptr);
}

TEST_F(PaneTypeInfo, RefusesUnequalArrays)
{
    HeldArray<uint32_t> newFlags{1, 2, 3};
    HeldArray<JqVariant*> newTypes{nullptr, nullptr};
    // Three flags against two types. The refusal leaves the old type in the slot.
    EXPECT_EQ(GVariantTDR_ModifyKQ(&pane, 4800, 0, &time, &newFlags, &newTypes, 0, 0, 0, 0), kArgErr);
    EXPECT_EQ(pane.Type(), GetiL());
}

TEST_F(PaneTypeInfo, TellsWhatFollowsATerminal)
{
    TDWFunction td("pane");
    for (int i = 0; i < 3; i++) {
        ASSERT_EQ(td.AppendTerminalFlags(kTerminalPlain), kNoErr);
        ASSERT_EQ(td.AppendEltTD(GetiL()), kNoErr);
    }
    // Terminals 2 and 1 both follow terminal 0. The list is compared with what the type itself
    // reports, not with the order of these calls.
    ASSERT_EQ(td.AddThrall(0, 2), kNoErr);
    ASSERT_EQ(td.AddThrall(0, 1), kNoErr);
    const TDR type = td.CheckIn();
    const auto expected = TDRFunction(type).GetThralledTerminals(0);
    ASSERT_EQ(expected.size(), 2u);
    HeldType held(type);
    // Swapping moves the pane into the fixture without a copy, and each holder still destroys what
    // it ends up with. The second swap brings the number back for the refusal.
    std::swap(pane.v, held.v);
    ForEachFailingAllocation([&] {
        const MgErr err = Get();
        // Either no list at all or one for each of the three terminals.
        EXPECT_TRUE(err ? thralls.Count() <= 0 : thralls.Count() == 3);
        return !err;
    });
    const auto listed = ElementsOf<uint16_t>(thralls.At(0).terminals);
    EXPECT_TRUE(std::ranges::equal(listed, expected));
    EXPECT_EQ(thralls.At(1).terminals, nullptr);

    std::swap(pane.v, held.v);
    EXPECT_EQ(Get(), kArgErr);
    EXPECT_EQ(pattern, 0);
    EXPECT_EQ(time, ATime128());
    EXPECT_EQ(terminals.Count(), 0);
    EXPECT_EQ(thralls.Count(), 0);
}
