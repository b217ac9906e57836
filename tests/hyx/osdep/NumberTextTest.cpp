/*
 * Checks the conversions between text and integers, floats and booleans, mostly at the limits of
 * each type. Refused input ends in UnableToConvert, and the caller's text must then be as it was
 * before. Integers take a radix, of which 0, 1 and 37 are refused; floats take a locale name,
 * which may be null.
 */
#include "hyx/Exception.h"
#include "hyx/osdep/NumberText.h"
#include <gtest/gtest.h>

using namespace fq::hyx;
using namespace fq::hyx::osdep;

TEST(NumberText, WritesIntegers)
{
    struct Case { uint32_t radix; int32_t value; const char16_t *asSigned, *asUnsigned; };
    // The minus sign appears with radix 10, while radix 2 and 16 show the bits, so -5 becomes
    // FFFFFFFB. Read as unsigned, -5 is 4294967296 - 5 = 4294967291. INT32_MIN has no positive
    // counterpart in 32 signed bits, so it can't simply be negated.
    for (auto [radix, value, asSigned, asUnsigned] : {
            Case{2, 0, u"0", u"0"}, Case{16, 255, u"FF", u"FF"}, Case{36, 35, u"Z", u"Z"},
            Case{10, -5, u"-5", u"4294967291"}, Case{16, -5, u"FFFFFFFB", u"FFFFFFFB"},
            Case{10, INT32_MIN, u"-2147483648", u"2147483648"},
            Case{2, -1, u"11111111111111111111111111111111", u"11111111111111111111111111111111"}}) {
        WString text;
        Int32ToString(text, value, radix);
        EXPECT_EQ(text.view(), asSigned);
        UInt32ToString(text, value, radix);
        EXPECT_EQ(text.view(), asUnsigned);
    }
    EXPECT_EQ(IntegerToString<uint64_t>(UINT64_MAX, 10).view(), u"18446744073709551615");
    EXPECT_EQ(IntegerToString<uint8_t>(200, 2).view(), u"11001000");
    WString kept(u"kept");
    for (uint32_t radix : {0, 1, 37})
        EXPECT_THROW(UInt32ToString(kept, 1, radix), exception::UnableToConvert);
    EXPECT_EQ(kept.view(), u"kept");
}

TEST(NumberText, ReadsIntegers)
{
    // This value lies outside both 32-bit ranges, so no returned number can equal it.
    constexpr int64_t refused = INT64_MIN;
    struct Case { const char16_t* text; uint32_t radix; int64_t asSigned, asUnsigned; };
    // Reading stops at the first character that is no digit, and no digits at all give 0. With
    // radix 36, the x of "0x1f" is digit 33: 33 * 1296 + 36 + 15 = 42819. With radix 16, a minus
    // has no effect. With radix 10, the unsigned reading of -2147483649 wraps to 4294967296 -
    // 2147483649 = 2147483647, and the signed reading refuses a negative zero.
    for (auto [text, radix, asSigned, asUnsigned] : {
            Case{u"", 10, 0, 0}, Case{u" \t\r\n+42abc", 10, 42, 42}, Case{u"zz", 10, 0, 0}, Case{u" - 5", 10, refused, 0},
            Case{u"0x1f", 16, 31, 31}, Case{u"0x", 16, 0, 0}, Case{u"0x1f", 36, 42819, 42819}, Case{u"zZ", 36, 1295, 1295},
            Case{u"-1", 10, -1, 0xFFFFFFFF}, Case{u"-1", 16, 1, 1}, Case{u"-0", 10, refused, 0},
            Case{u"2147483647", 10, 2147483647, 2147483647}, Case{u"2147483648", 10, refused, 2147483648},
            Case{u"-2147483648", 10, INT32_MIN, 2147483648}, Case{u"-2147483649", 10, refused, 2147483647},
            Case{u"4294967295", 10, refused, 4294967295}, Case{u"4294967296", 10, refused, refused},
            Case{u"FFFFFFFF", 16, -1, 0xFFFFFFFF}, Case{u"100000000", 16, refused, refused},
            Case{u"1", 1, refused, refused}, Case{u"1", 37, refused, refused}}) {
        auto expect = [&](auto read, int64_t expected) {
            try {
                EXPECT_EQ(read(text, radix), expected) << String(text).c_str();
            } catch (const exception::UnableToConvert&) {
                EXPECT_EQ(expected, refused) << String(text).c_str();
            }
        };
        expect(StringToInt32, asSigned);
        expect(StringToUInt32, asUnsigned);
    }
    bool negative = false;
    // The sign comes back separately, so the largest magnitude still fits.
    EXPECT_EQ(StringToInteger<uint64_t>(u" -18446744073709551615", 10, negative), UINT64_MAX);
    EXPECT_TRUE(negative);
    EXPECT_THROW(StringToInteger<uint64_t>(u"18446744073709551616", 10, negative), exception::UnableToConvert);
}

TEST(NumberText, ConvertsFloatsByLocale)
{
    String text;
    Float64ToString(text, 0.5, "C", false, 6);
    EXPECT_EQ(text.view(), "0.500000");
    Float64ToString(text, 1500, nullptr, true, 1);
    EXPECT_EQ(text.view(), "1.5e+03");
    EXPECT_THROW(Float64ToString(text, 1, "C", false, -1), exception::UnableToConvert);
    EXPECT_THROW(Float64ToString(text, 1, "no such locale", false, 1), exception::UnableToConvert);
    EXPECT_EQ(text.view(), "1.5e+03");

    EXPECT_EQ(StringToFloat64(" 1.5e3 and more words", "C"), 1500);
    // Unlike with integers, a text without a number is an error here.
    EXPECT_THROW(StringToFloat64("words", nullptr), exception::UnableToConvert);
    EXPECT_THROW(StringToFloat64("1", "no such locale"), exception::UnableToConvert);
}

TEST(NumberText, ReadsBooleans)
{
    EXPECT_TRUE(StringToBoolean("TRUE"));
    EXPECT_FALSE(StringToBoolean("false"));
    EXPECT_THROW(StringToBoolean("yes"), exception::UnableToConvert);
    // The second argument is the answer for texts that are neither true nor false.
    EXPECT_TRUE(StringToBoolean("yes", true));
    EXPECT_FALSE(StringToBoolean("", false));
}
