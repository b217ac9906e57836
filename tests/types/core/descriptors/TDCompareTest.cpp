/*
 * Checks the two ways of comparing descriptors. CmpTD takes flags that choose what counts and
 * returns a set of bits that tells what differs, with 0 for a match. CompareForSorting gives a
 * fixed order instead. Leaf builds a fresh descriptor on each call, so equal results come from the
 * content and not from sharing one object.
 */
#include "types/core/descriptors/TDCompare.h"
#include "types/core/descriptors/TDAttributes.h"
#include "types/core/descriptors/TestKinds.h"
#include <gtest/gtest.h>

namespace {
// The flags 0 and 1 are what makes these two typedefs differ, as neither gets a name.
const TDTypedefImpPtr kVolts = new TDTypedefImp(0), kAmperes = new TDTypedefImp(1);

TDR Leaf(int32_t code, const char* label = nullptr, const TDTypedefImpPtr& typedefAttr = gNullTypedefImpPtr, uint32_t flags = 0)
{
    const TDImpPtr td = new TestLeaf(code);
    EXPECT_EQ(td->SetName(label), kNoErr);
    td->SetTypedefAttr(typedefAttr);
    td->SetFlag(flags, true);
    return TDR(td);
}
}  // namespace

TEST(CmpTDImp, FlagsSayWhatCounts)
{
    const TDR plain = Leaf(3), a = Leaf(3, "a"), b = Leaf(3, "b"), volts = Leaf(3, "a", kVolts), amperes = Leaf(3, "a", kAmperes);
    const TDR ephemeral = Leaf(3, nullptr, nullptr, kTDEphemeral), generic = Leaf(3, nullptr, nullptr, kTDGeneric);
    const TDR boolean = Leaf(kTCBoolean, nullptr, nullptr, kTDBoolean);
    const TDR ephemeralBoolean = Leaf(kTCBoolean, nullptr, nullptr, kTDBoolean | kTDEphemeral);
    // In the results, 0x100 stands for the type, 0x8000 for the label and 1 for the typedef, and
    // they add up: a typedef against its plain type with labels counted gives 0x8001. Flag 4
    // reports typedef differences as 0x100 instead of 1, and flag 8 accepts any typedef. Both
    // together (12) still tell a typedef from a plain type.
    const struct {
        const char* name;
        TDR first, second;
        int32_t flags;
        uint32_t expected;
    } cases[] = {
        {"type", plain, Leaf(4), 0, 0x100},
        {"label ignored", a, b, 0, 0},
        {"label", a, b, 1, 0x8000},
        {"one label", a, plain, 1, 0x8000},
        {"inner labels only", a, b, 2, 0},
        {"typedefs", volts, amperes, 0, 1},
        {"typedefs as types", volts, amperes, 4, 0x100},
        {"any typedef", volts, amperes, 8, 0},
        {"no typedefs", volts, amperes, 0x40000, 0},
        {"same typedef", volts, Leaf(3, "a", kVolts), 1, 0},
        {"typedef or not", volts, plain, 0, 1},
        {"typedef or not, as types", volts, plain, 4, 0x100},
        {"typedef or not, any", volts, plain, 8, 0},
        {"typedef or not, any, as types", volts, plain, 12, 0x100},
        {"type behind typedefs", volts, Leaf(4, "a", kVolts), 0, 0x100},
        // The type inside of a typedef has no label.
        {"typedef and its plain type", volts, a, 1, 0x8001},
        {"flag words", plain, ephemeral, 0x40, 0x100},
        {"flag words of booleans", boolean, ephemeralBoolean, 0x40, 0},
        {"flag words see labels", a, plain, 0x40, 0x100},
        {"ephemeral ignored", plain, ephemeral, 0, 0},
        {"ephemeral", plain, ephemeral, 0x10000000, 0x100},
        {"generic", plain, generic, 0x8000000, 0x100},
        {"null", plain, TDR(), 0, 0x100},
        {"itself", volts, volts, -1, 0},
        {"both null", TDR(), TDR(), 0, 0},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.first.CmpTD(c.second, c.flags), c.expected) << c.name;
        // The result must not depend on which descriptor comes first.
        EXPECT_EQ(c.second.CmpTD(c.first, c.flags), c.expected) << c.name << ", compared in reverse order";
    }
}

// The second descriptor is asked first, and its answer may decide the comparison.
TEST(CmpTDImp, SecondDescriptorMayDecide)
{
    class Opinionated : public TestLeaf {
    public:
        Opinionated() : TestLeaf(9) {}
        // Bits set here stay in the result. Returning nonzero settles the question of the type,
        // but labels are still compared by the caller.
        int32_t CmpTDOverride(const TDImp* other, int32_t, uint32_t& result) const override
        {
            result |= 0x10;
            return other->GetTypeCode() == kTCInt32;
        }
    };
    const TDR opinionated(new Opinionated), number = Leaf(3, "a"), other = Leaf(4, "a");
    // The override accepts type code 3, so only its own 0x10 and the label's 0x8000 remain. Code 4
    // is not accepted, which adds 0x100.
    EXPECT_EQ(number.CmpTD(opinionated, 1), 0x8010u);
    EXPECT_EQ(other.CmpTD(opinionated, 1), 0x8110u);
    // Here the plain leaf comes second and is the one asked, so 0x10 is missing.
    EXPECT_EQ(opinionated.CmpTD(number, 0), 0x100u);
}

TEST(CompareForSorting, IsATotalOrder)
{
    // Null comes first, then the type code decides, then the label, then the typedef. That is why
    // an unlabelled typedef precedes the plain leaf labelled "a".
    const TDR sorted[] = {TDR(), Leaf(3), Leaf(3, nullptr, kVolts), Leaf(3, "a"), Leaf(3, "b"), Leaf(4)};
    for (size_t i = 0; i < std::size(sorted); i++)
        for (size_t j = 0; j < std::size(sorted); j++) {
            const int32_t order = sorted[i].CompareForSorting(sorted[j]);
            EXPECT_EQ((order > 0) - (order < 0), (i > j) - (i < j)) << i << " " << j;
        }
}
