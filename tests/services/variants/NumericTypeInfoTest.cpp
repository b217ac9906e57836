/*
 * Checks the calls that read and change numeric types: representation, enum items, units and
 * fixed-point format. Small helpers build an enum, a number with units and a fixed-point type,
 * which the tests put into slots, change, and compare with a type built directly. What a refusal
 * leaves behind depends on the call: ModifyNumeric empties the slot, while the fixed-point calls
 * keep the type. Two tests look at the arrays themselves, whose count may disagree with the room
 * in the handle.
 */
#include "services/variants/HeldTypes.h"
#include "types/kinds/numbers/TDFixedPoint.h"

namespace {
struct NumericTypeInfo : testing::Test {
    AlignedTypes types;
};

TDR ColoursTD() { return TDRUInt16(TDREnum(TDWEnum() << "red" << "green"), "colour"); }

TDR SpeedTD()
{
    TDWFloat64 td("speed");
    // Each pair is a base unit and its exponent. Unit 2 comes before unit 0 on purpose, so that
    // the order of the answer can be checked.
    EXPECT_EQ(td.SetUnits(TDRUnits(TDWUnits() << std::pair(2, -2) << std::pair(0, 1))), kNoErr);
    return td.CheckIn();
}

TDR WideFixedTD()
{
    TDWFixedPoint td;
    // Signed, 24 bits in all, 12 of them before the binary point.
    td.SetEncoding(1, 24, 12, 0);
    return td.CheckIn();
}
}  // namespace

TEST_F(NumericTypeInfo, Representations)
{
    const struct {
        TDR type;
        uint32_t item;
    } kCases[] = {{ColoursTD(), 7}, {SpeedTD(), 1}, {WideFixedTD(), 14}, {GetiL(), 3}, {GetcX(), 9}};
    uint32_t item = 99;
    for (const auto& each : kCases) {
        HeldType held(each.type);
        EXPECT_EQ(GVariantTDR_GetNumericInfo(&held, &item), kNoErr);
        EXPECT_EQ(item, each.item);
    }
    HeldType text(GetStringTD());
    EXPECT_EQ(GVariantTDR_GetNumericInfo(&text, &item), kArgErr);
    EXPECT_EQ(item, 9u);
    EXPECT_EQ(GVariantTDR_GetNumericInfo(nullptr, &item), kArgErr);
}

TEST_F(NumericTypeInfo, ItemsOfEnums)
{
    HeldType colours(ColoursTD()), number(GetiL()), text(GetStringTD()), none;
    // Three old texts for an enum of two items, so the getter has to shorten the array.
    HeldArray<LStrHandle> items{NewText("1"), NewText("2"), NewText("3")};
    ASSERT_EQ(GVariantTDR_GetEnumInfo(&colours, &items), kNoErr);
    ASSERT_EQ(items.Count(), 2);
    EXPECT_EQ(std::string(reinterpret_cast<char*>(LHStrBuf(items.At(1))), 5), "green");
    // A number without items gives an empty array, but a type that is no number is an error.
    EXPECT_EQ(GVariantTDR_GetEnumInfo(&number, &items), kNoErr);
    EXPECT_EQ(items.Count(), 0);
    EXPECT_EQ(GVariantTDR_GetEnumInfo(&text, &items), kArgErr);
    HeldArray<LStrHandle> fresh;
    EXPECT_EQ(GVariantTDR_GetEnumInfo(&none, &fresh), kArgErr);
    // The refusal still makes an empty array out of the null handle; otherwise Count() would be
    // -1.
    EXPECT_EQ(fresh.Count(), 0);
    EXPECT_EQ(GVariantTDR_GetEnumInfo(&colours, nullptr), kArgErr);
}

TEST_F(NumericTypeInfo, UnitsComeInTheirOrder)
{
    HeldType speed(SpeedTD()), number(GetfD());
    HeldArray<UnitEntry> units;
    ASSERT_EQ(GVariantTDR_GetUnitInfo(&speed, &units), kNoErr);
    ASSERT_EQ(units.Count(), 2);
    // Sorted by base unit: 0 with exponent 1 comes first, then 2 with exponent -2.
    EXPECT_EQ(units.At(0).baseUnit, 0);
    EXPECT_EQ(units.At(0).exponent, 1);
    EXPECT_EQ(units.At(1).baseUnit, 2);
    EXPECT_EQ(units.At(1).exponent, -2);
    EXPECT_EQ(GVariantTDR_GetUnitInfo(&number, &units), kNoErr);
    EXPECT_EQ(units.Count(), 0);
}

TEST_F(NumericTypeInfo, ReplacesItemsAndUnits)
{
    HeldType colours(ColoursTD()), speed(SpeedTD()), fixed(WideFixedTD());
    HeldArray<LStrHandle> items{NewText("a"), nullptr, NewText("c")}, none;
    // The null text becomes an empty item, and the null units argument leaves units alone.
    ASSERT_EQ(GVariantTDR_ModifyNumeric(&colours, &items, nullptr), kNoErr);
    EXPECT_EQ(colours.Type(), TDRUInt16(TDREnum(TDWEnum() << "a" << "" << "c"), "colour"));
    // The address of a null handle means no items, so the enum turns into a plain number that
    // keeps its label. Passing nullptr would leave the items as they are.
    ASSERT_EQ(GVariantTDR_ModifyNumeric(&colours, &none, nullptr), kNoErr);
    EXPECT_EQ(colours.Type(), TDRUInt16("colour"));

    // Base unit -1 is accepted, 50 is not.
    HeldArray<UnitEntry> units{{-1, 3}}, bad{{50, 1}};
    ASSERT_EQ(GVariantTDR_ModifyNumeric(&speed, nullptr, &units), kNoErr);
    EXPECT_EQ(TDRNumeric(speed.Type()).GetUnits().GetExponent(-1), 3);
    EXPECT_EQ(GVariantTDR_ModifyNumeric(&speed, nullptr, &bad), kArgErr);
    EXPECT_TRUE(speed.IsVoid());
    // Fixed-point types are refused here even if nothing is to be changed.
    EXPECT_EQ(GVariantTDR_ModifyNumeric(&fixed, nullptr, nullptr), kArgErr);
    EXPECT_TRUE(fixed.IsVoid());
}

TEST_F(NumericTypeInfo, RefusesArraysThatAreTooSmall)
{
    HeldType colours(ColoursTD());
    // The first handle holds a count and 4 bytes, but claims 0x40000001 elements. At 4 bytes each
    // that is 0x100000004, which cut to 32 bits is 4 and would seem to fit, so the size must be
    // worked out without overflow. The second handle has no room even for the count.
    UHandle broken = DSNewHClr(8), empty = DSNewHClr(0);
    *reinterpret_cast<int32_t*>(*broken) = 0x40000001;
    EXPECT_EQ(GVariantTDR_GetEnumInfo(&colours, &broken), kArgErr);
    EXPECT_EQ(GVariantTDR_GetEnumInfo(&colours, &empty), kArgErr);
    EXPECT_EQ(GVariantTDR_ModifyNumeric(&colours, &broken, nullptr), kArgErr);
    // The getters left the enum usable for the next call, and only the refused change empties the
    // slot.
    EXPECT_TRUE(colours.IsVoid());
    DSDisposeHandle(broken);
    DSDisposeHandle(empty);
}

TEST_F(NumericTypeInfo, ArraysMayHaveSpareRoom)
{
    HeldType colours(ColoursTD());
    HeldArray<LStrHandle> items;
    // Cleared memory makes the count 0, although there is room for four elements.
    items.h = DSNewHClr(4 + 4 * sizeof(LStrHandle));
    std::fill_n(&items.At(0), 4, reinterpret_cast<LStrHandle>(0x11));  // bytes behind the elements, which must not be taken for handles
    ASSERT_EQ(GVariantTDR_GetEnumInfo(&colours, &items), kNoErr);
    ASSERT_EQ(items.Count(), 2);
    EXPECT_EQ(LHStrLen(items.At(0)), 3);
}

TEST_F(NumericTypeInfo, FixedPointFormats)
{
    HeldType fixed(WideFixedTD()), number(GetiL());
    FixedPointBits bits = {1, 16, 8};
    FixedPointRange range = {};
    uint8_t flag = 1;
    ASSERT_EQ(GVariantTDR_ModifyNumericFxpBitInfo(&fixed, &bits), kNoErr);
    ASSERT_EQ(GVariantTDR_ModifyNumericFxpIncludeOverflowStatus(&fixed, &flag), kNoErr);
    // Wiped, so that the values checked below must come from the getter.
    bits = {};
    flag = 0;
    ASSERT_EQ(GVariantTDR_GetNumericFxpInfo(&fixed, &bits, &range, &flag), kNoErr);
    EXPECT_EQ(bits.isSigned, 1);
    EXPECT_EQ(bits.wordLength, 16u);
    EXPECT_EQ(bits.integerWordLength, 8);
    // With 16 bits, 8 of them before the point and signed, the least value is -2^7 = -128 and the
    // step is 2^-8 = 1/256.
    EXPECT_EQ(range.min, -128);
    EXPECT_EQ(range.delta, 1 / 256.0);
    EXPECT_EQ(flag, 1);

    const TDR before = fixed.Type();
    // The lengths just below 1 and just above 64. Here the old type stays in the slot.
    for (const uint32_t length : {0u, 65u}) {
        bits.wordLength = length;
        EXPECT_EQ(GVariantTDR_ModifyNumericFxpBitInfo(&fixed, &bits), kArgErr);
        EXPECT_EQ(fixed.Type(), before);
    }
    range = {0, 10, 0.5};
    ASSERT_EQ(GVariantTDR_ModifyNumericFxpRangeInfo(&fixed, &range), kNoErr);
    EXPECT_EQ(TDRNumeric(fixed.Type()).RangeMax().ToFloat64(), 10);
    // A negative step is refused, and the upper bound of 10 from the call before stays.
    range.delta = -1;
    EXPECT_EQ(GVariantTDR_ModifyNumericFxpRangeInfo(&fixed, &range), kArgErr);
    EXPECT_EQ(TDRNumeric(fixed.Type()).RangeMax().ToFloat64(), 10);
    EXPECT_EQ(GVariantTDR_ModifyNumericFxpIncludeOverflowStatus(&number, &flag), kArgErr);
    EXPECT_EQ(number.Type(), GetiL());
    // The getter also describes an ordinary integer, as 32 bits without overflow status, though
    // the setter refuses it.
    EXPECT_EQ(GVariantTDR_GetNumericFxpInfo(&number, &bits, &range, &flag), kNoErr);
    EXPECT_EQ(bits.wordLength, 32u);
    EXPECT_EQ(flag, 0);
}
