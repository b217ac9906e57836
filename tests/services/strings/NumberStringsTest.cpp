/*
 * Converts numbers to text and back, both with fixed number types and with types looked up in a
 * DSTM. The RTMake functions take the value by pointer and a type that tells how to read it, and
 * they store the text in a handle. RTStrToNumTDR goes the other way and moves an offset along the
 * text, so that successive calls read one number after another.
 */
#include "services/strings/NumberStrings.h"
#include "support/Texts.h"
#include "text/numbers/KCode.h"
#include "text/numbers/NumericSupport.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/texts/TDString.h"
#include <gtest/gtest.h>

TEST(NumberStrings, ShowIntegers)
{
    const int32_t minusFive = -5, minusOne = -1;
    const int64_t large = -1;
    // Decimal numbers are padded with spaces, hexadecimal ones with zeros: the byte -1 in width 4
    // gives 00FF, even when marked as signed. A negative width adds nothing.
    const struct {
        int32_t width, numType;
        const void* value;
        int32_t base, isSigned;
        const char* text;
    } cases[] = {
        {4, iL, &minusFive, 10, 1, "  -5"}, {4, iB, &minusOne, 16, 1, "00FF"},  {0, iW, &minusOne, 2, 0, "1111111111111111"},
        {0, iL, &minusOne, 16, 0, "FFFFFFFF"}, {0, iQ, &large, 16, 0, "FFFFFFFFFFFFFFFF"}, {-3, iQ, &large, 10, 1, "-1"}, {0, iL, &minusOne, 10, 0, "4294967295"},
    };
    for (const auto& c : cases) {
        LText text("old");
        EXPECT_EQ(RTMakeIntStr(c.width, NumType(c.numType), c.value, &text.h, c.base, c.isSigned), kNoErr);
        EXPECT_EQ(text.Str(), c.text);
    }
    // A refused width or base must leave the former text in place.
    LText text("old");
    EXPECT_EQ(RTMakeIntStr(INT32_MAX, iL, &minusOne, &text.h, 10, 1), kMemErr);
    EXPECT_EQ(RTMakeIntStr(0, iL, &minusOne, &text.h, 37, 1), kArgErr);
    EXPECT_EQ(text.Str(), "old");
}

TEST(NumberStrings, ShowRealNumbers)
{
    const double pi = 3.14159, distance = 12345.678;
    using Make = MgErr(int32_t, int32_t, int32_t, LStrHandle*, NumType, const void*);
    // A width too small never cuts the number, and precision -1 acts like 0. A null value shows as
    // "0", whatever the precision.
    const struct {
        Make* make;
        int32_t width, precision;
        const double* value;
        const char* text;
    } cases[] = {
        {RTMakeFraStr, 6, 2, &pi, "  3.14"},      {RTMakeFraStr, 1, -1, &pi, "3"},
        {RTMakeExpStr, 10, 2, &pi, "   3.14E+0"}, {RTMakeExpStr, 0, -1, &pi, "3E+0"},
        {RTMakeEngStr, 0, 2, &distance, "12.35E+3"}, {RTMakeFraStr, 0, 1000, nullptr, "0"},
    };
    for (const auto& c : cases) {
        LText text;
        EXPECT_EQ(c.make(c.width, c.precision, 0, &text.h, fD, c.value), kNoErr);
        EXPECT_EQ(text.Str(), c.text);
    }
}

TEST(NumberStrings, GoByTheType)
{
    DSTM types;
    uint32_t number, complex, text;
    ASSERT_EQ(types.AddEntry({GetiL(), 0}, &number), kNoErr);
    ASSERT_EQ(types.AddEntry({GetcD(), 0}, &complex), kNoErr);
    ASSERT_EQ(types.AddEntry({TDRString(""), 0}, &text), kNoErr);
    int32_t value = 255;
    LText made("old");
    // A string type is no number: the call is refused and the text stays as it was.
    EXPECT_EQ(RTMakeStrTDR(&types, int32_t(text), &value, 4, kHexKCode, 0, &made.h), kArgErr);
    EXPECT_EQ(made.Str(), "old");
    EXPECT_EQ(RTMakeStrTDR(&types, int32_t(number), &value, 4, kHexKCode, 0, &made.h), kNoErr);
    EXPECT_EQ(made.Str(), "00FF");

    const LText source("x 1F 1 + 2.5i rest");
    // The offset starts at the blank before 1F and ends at 4, behind it. The complex number then
    // takes "1 + 2.5i" up to 13. The rest holds no number, so the value becomes 0 and the offset
    // stays.
    int32_t offset = 1;
    EXPECT_EQ(RTStrToNumTDR(&offset, source.h, kHexKCode, 0, &types, int32_t(number), &value), kNoErr);
    EXPECT_EQ(value, 31);
    EXPECT_EQ(offset, 4);
    double z[2];
    EXPECT_EQ(RTStrToNumTDR(&offset, source.h, 0, 0, &types, int32_t(complex), z), kNoErr);
    EXPECT_EQ(z[0], 1);
    EXPECT_EQ(z[1], 2.5);
    EXPECT_EQ(offset, 13);
    EXPECT_EQ(RTStrToNumTDR(&offset, source.h, 0, 0, &types, int32_t(number), &value), kNoErr);
    EXPECT_EQ(value, 0);
    EXPECT_EQ(offset, 13);
    EXPECT_EQ(RTStrToNumTDR(&offset, source.h, 0, 0, &types, int32_t(text), &value), kArgErr);
}

TEST(NumberStrings, AreNeverCut)
{
    TDWFixedPoint fixedPoint;
    fixedPoint.SetEncoding(0, 1, -300, 0);  // can hold 0 or 2^-301
    DSTM types;
    uint32_t index, complex;
    ASSERT_EQ(types.AddEntry({TDR(fixedPoint.CheckIn()), 0}, &index), kNoErr);
    ASSERT_EQ(types.AddEntry({GetcD(), 0}, &complex), kNoErr);
    // The single raw bit stands for 2^-301, so the digit 1 comes after 300 zeros behind the point
    // and is the first thing lost if the text is cut.
    const uint64_t one = 1;
    LText text;
    EXPECT_EQ(RTMakeStrTDR(&types, int32_t(index), &one, 0, kBinaryKCode, 0, &text.h), kNoErr);
    EXPECT_GT(text.Str().size(), 300u);
    EXPECT_EQ(text.Str().back(), '1');
    // Written out, each part would need 151 digits before the point. The expected text has both in
    // exponent form, although the format asks for fixed notation.
    const double z[2] = {1e150, -1e150};
    EXPECT_EQ(RTMakeStrTDR(&types, int32_t(complex), z, 0, FixedKCode(1), 0, &text.h), kNoErr);
    EXPECT_EQ(text.Str(), "1.0E+150 -1.0E+150 i");
}

TEST(NumberStrings, ShowSmallSignedIntegers)
{
    // The low byte of -5 is FB and the low word FFFB. Without extending the sign they would show
    // as 251 and 65531.
    const int32_t minusFive = -5;
    for (const int32_t numType : {iB, iW}) {
        LText text;
        EXPECT_EQ(RTMakeIntStr(0, NumType(numType), &minusFive, &text.h, 10, 1), kNoErr);
        EXPECT_EQ(text.Str(), "-5");
    }
}
