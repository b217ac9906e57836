/*
 * Checks how text is read as integers, real numbers and complex numbers, with and without SI
 * prefixes. Several tables are run both through a cursor into memory and through a
 * StringByteStream, and the two must agree on the value and on how many characters were used. The
 * readers that work at a cursor stop behind the last character they could use, while TextToNum
 * tells by its result whether the whole text was a number. The last test covers the rewriting of
 * prefixes as exponents.
 */
#include "text/streams/ByteStream.h"
#include "text/strings/CString.h"
#include "text/numbers/KCode.h"
#include "text/numbers/TextToNum.h"
#include <cmath>
#include <gtest/gtest.h>
#include <string>

static const uint8_t* Bytes(const char* text) { return reinterpret_cast<const uint8_t*>(text); }

// The field read is the number of characters used. An unsigned 32-bit result is expected as the
// signed number with the same bits, so 4294967295 appears as -1.
struct IntCase { const char* text; NumType type; int32_t base; int64_t value; int32_t read; };

TEST(TextToNum, ReadsIntegers)
{
    // Values out of range are pinned, yet all their digits are used up. In base 16 a number that
    // fills the type is taken as a bit pattern: FFFFFFFF is -1 as iL, and only a ninth digit pins
    // it to INT32_MAX. Spaces are skipped but a tab is not, and a base outside 2 to 36 reads
    // nothing. In base 36, "12z!" gives 1 * 1296 + 2 * 36 + 35 = 1403.
    const IntCase cases[] = {
        {"  -42x", iL, 10, -42, 5}, {"x", iL, 10, 0, 0}, {"  +", iL, 10, 0, 0}, {"\t1", iL, 10, 0, 0},
        {"300", iB, 10, 127, 3}, {"-300", iB, 10, -128, 4}, {"300", uB, 10, 255, 3}, {"-5", uB, 10, 0, 2},
        {"99999999999", uB, 10, 255, 11}, {"70000", iW, 10, 32767, 5},
        {"2147483648", iL, 10, INT32_MAX, 10}, {"-2147483648", iL, 10, INT32_MIN, 11},
        {"-99999999999", iL, 10, INT32_MIN, 12}, {"4294967295", uL, 10, -1, 10}, {"99999999999", uL, 10, -1, 11},
        {"FFFFFFFF", iL, 16, -1, 8}, {"1FFFFFFFF", iL, 16, INT32_MAX, 9}, {"1FFFFFFFF", uL, 16, -1, 9},
        {"fF", iB, 16, 255, 2}, {"100", iB, 16, 127, 3}, {"1FF", uB, 16, 255, 3}, {"-1", uB, 16, 255, 2},
        {"-1F", iL, 16, -31, 3}, {"178", iL, 8, 15, 2}, {"1012", iL, 2, 5, 3}, {"Zz", iL, 36, 35 * 37, 2},
        {"12z!", iL, 36, 1403, 3}, {"1", iL, 37, 0, 0}, {"1", iL, 0, 0, 0}, {"1", iL, 1, 0, 0}, {"1", iL, -10, 0, 0},
    };
    for (const IntCase& c : cases) {
        const uint8_t* cursor = Bytes(c.text);
        EXPECT_EQ(StrToInt32Core(&cursor, StrLen(c.text), c.type, c.base), c.value) << c.text;
        EXPECT_EQ(cursor - Bytes(c.text), c.read) << c.text;

        StringByteStream stream(c.text, StrLen(c.text));
        // The error starts as a failure, so kNoErr below proves that the call has set it.
        MgErr err = kFailureErr;
        EXPECT_EQ(StreamToInt32(stream, 99, c.type, &err, c.base, 0), c.value) << c.text;
        EXPECT_EQ(stream.GetPos(), c.read) << c.text;
        EXPECT_EQ(err, kNoErr);
    }
    const uint8_t* cursor = Bytes("1234");
    // The length ends the number, not the text: two of the four digits give 12.
    EXPECT_EQ(DecStrToNum(&cursor, 2, iL), 12);
    cursor = Bytes("-5");
    EXPECT_EQ(UDecStrToNum(&cursor, 2, uL), 0u);
}

TEST(TextToNum, ReadsLongIntegers)
{
    // With isUnsigned set, 4294967295 is kept as a positive 64-bit value, while the same text read
    // as iL is pinned to INT32_MAX. The expected -1 stands for 64 one bits.
    const struct { const char* text; NumType type; int32_t base, isUnsigned; int64_t value; } cases[] = {
        {"-9223372036854775808", iQ, 10, 0, INT64_MIN}, {"9223372036854775808", iQ, 10, 0, INT64_MAX},
        {"18446744073709551615", uQ, 10, 1, -1}, {"99999999999999999999", uQ, 10, 1, -1},
        {"FFFFFFFFFFFFFFFF", iQ, 16, 0, -1}, {"4294967295", uL, 10, 1, 4294967295}, {"4294967295", iL, 10, 0, INT32_MAX},
        {"-7", iL, 10, 0, -7},
    };
    for (const auto& c : cases) {
        const uint8_t* cursor = Bytes(c.text);
        int64_t value;
        // The result is both returned and stored through the last argument, and the two must be
        // equal.
        EXPECT_EQ(RTStrToNum64(&cursor, StrLen(c.text), c.type, c.base, c.isUnsigned, &value), c.value) << c.text;
        EXPECT_EQ(value, c.value);
    }
    EXPECT_EQ(CStrToNum64("12345678901", 11, iQ, nullptr, 10, 0), 12345678901);
}

TEST(TextToNum, FindsTheEndOfANumber)
{
    // Spaces may stand before and after a sign, also in the exponent. An exponent without digits
    // is left out, so "1.5e x" ends after 3 characters, and a lone point or sign is no number. A
    // sign is accepted before inf but not before nan.
    const struct { const char* text; int32_t length; } cases[] = {
        {"12", 2}, {" - 1.5e3x", 8}, {"1.5e x", 3}, {"1e - 5", 6}, {".5", 2}, {"5.", 2}, {".", 0}, {"+", 0}, {"-inf", 4},
        {"NaN", 3}, {"-nan", 0}, {"1.2.3", 3}, {"", 0}, {"e5", 0}, {"in", 0},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(ScanNumberSyntax(c.text, StrLen(c.text), '.') - Bytes(c.text), c.length) << c.text;
        StringByteStream stream(c.text, StrLen(c.text));
        int32_t negative;
        EXPECT_EQ(ScanNumberSyntaxInStream(stream, 99, '.', &negative), c.length) << c.text;
        // Scanning a stream only looks ahead, so the position must be back at the start.
        EXPECT_EQ(stream.GetPos(), 0);
        // Only a minus before the number itself counts. The one text that starts with 1 and has a
        // minus, "1e - 5", has it in the exponent. "-nan" counts as negative although its length
        // is 0.
        EXPECT_EQ(negative, strchr(c.text, '-') && c.text[0] != '1');
    }
}

TEST(TextToNum, ReadsRealNumbers)
{
    const struct { const char* text; double value; } cases[] = {
        {"1.5", 1.5}, {" - 5", -5}, {"+2", 2}, {"1e - 2", 0.01}, {"1 2", 1}, {"0.1", 0.1}, {"1e999", INFINITY},
        {"-1e999", -INFINITY}, {"1e-999", 0}, {"5e-324", 5e-324}, {"-INF", -INFINITY}, {"", 0}, {"x", 0},
    };
    for (const auto& c : cases)
        EXPECT_EQ(TextToFloat64(c.text, StrLen(c.text), '.'), c.value) << c.text;
    EXPECT_TRUE(std::isnan(TextToFloat64("nan", 3, '.')));
    EXPECT_EQ(TextToFloat64("2,5", 3, ','), 2.5);
    // Leading zeros must not push the digits that matter out of the number, nor the prefix behind
    // them: 12k still gives 12000.
    const std::string zeros(1100, '0');
    EXPECT_EQ(TextToFloat64((zeros + "12").c_str(), 1102, '.'), 12);
    double value = 0;
    EXPECT_EQ(TextToNum((zeros + "12").c_str(), 1102, fD, &value, 0), 1);
    EXPECT_EQ(value, 12);
    EXPECT_EQ(TextToNum((zeros + "12k").c_str(), 1103, fD, &value, 0), 1);
    EXPECT_EQ(value, 12000);
}

TEST(TextToNum, ReadsNumbersWithPrefixesAtACursor)
{
    // A prefix counts only if it follows the number directly and no letter follows it: "5k g" uses
    // 2 characters, but "5kg" only the 5. A number that has an exponent takes no prefix, so "1e3k"
    // is 1000.
    const struct { const char* text; int32_t allow; double value; int32_t read; } cases[] = {
        {"4.7u", kAllowSIPrefix, 4.7e-6, 4}, {"5da", kAllowSIPrefix, 50, 3}, {"4.7 u", kAllowSIPrefix, 4.7, 3},
        {"4.7u", 0, 4.7, 3}, {"5kg", kAllowSIPrefix, 5, 1}, {"5k g", kAllowSIPrefix, 5000, 2}, {"inf", kAllowSIPrefix, INFINITY, 3},
        {"1e3k", kAllowSIPrefix, 1000, 3}, {"x", kAllowSIPrefix, 0, 0}, {"", kAllowSIPrefix, 0, 0},
    };
    for (const auto& c : cases) {
        const uint8_t* cursor = Bytes(c.text);
        // The variable is left unset, so the reader has to store 0 when it finds no number.
        double value;
        RTSciStrToNum(&cursor, StrLen(c.text), 0, fD | c.allow, &value);
        EXPECT_DOUBLE_EQ(value, c.value) << c.text;
        EXPECT_EQ(cursor - Bytes(c.text), c.read) << c.text;

        StringByteStream stream(c.text, StrLen(c.text));
        EXPECT_EQ(SciStreamToNum(stream, 99, fD | c.allow, &value, '.'), kNoErr);
        EXPECT_DOUBLE_EQ(value, c.value) << c.text;
        EXPECT_EQ(stream.GetPos(), c.read) << c.text;
    }
}

TEST(TextToNum, ReadsWholeTexts)
{
    // Unlike at a cursor, spaces around the number and before the prefix are accepted here. Format
    // 66 reads hexadecimal digits, and format 64 stops at the point, which leaves "1.5" with the
    // value 1 and not whole.
    const struct { const char* text; int16_t kCode; double value; int32_t isWhole; } cases[] = {
        {"1.5k", 0, 1500, 1}, {" 10 da ", 0, 100, 1}, {"inf", 0, INFINITY, 1}, {"1.5 x", 0, 1.5, 0}, {"-2 ", 4, -2, 1},
        {"ff", 66, 255, 1}, {"1.5", 64, 1, 0},
    };
    for (const auto& c : cases) {
        double value = 0;
        EXPECT_EQ(TextToNum(c.text, StrLen(c.text), fD, &value, c.kCode), c.isWhole) << c.text;
        EXPECT_EQ(value, c.value) << c.text;
    }
    double value = 0;
    EXPECT_EQ(TextToNum("x", 1, fD, &value, 0), 0);
    // A text without a number stores a NaN here, where TextToFloat64 returns 0.
    EXPECT_TRUE(std::isnan(value));
    EXPECT_EQ(TextToNum("1", 1, fD, &value, 203), 0);  // the format is one for times
    EXPECT_EQ(TextToNum(nullptr, 0, fD, &value, 0), 0);
    // Without a place for the value, the text is still checked and the result is still 1.
    EXPECT_EQ(TextToNum("7", 1, fD, nullptr, 0), 1);
    int16_t kCode = 0;
    EXPECT_EQ(NarrowStringToNumCore("2,5", 3, fD, &value, &kCode, ','), 1);
    EXPECT_EQ(value, 2.5);
    int32_t word = 0;
    EXPECT_EQ(TextToNum("ff", 2, iL, &word, 66), 1);
    EXPECT_EQ(word, 255);
    EXPECT_EQ(TextToNum("2E ", 3, iL, &word, 66), 1);  // digits, not a prefix
    EXPECT_EQ(word, 0x2E);
}

TEST(TextToNum, ReadsComplexNumbers)
{
    // Without its i, "1+2" fills both parts but is not whole. An E before a space and a signed
    // number is taken as a prefix if an i follows, so "1.5E -72M i" is 1.5e18 - 72e6i and not
    // 1.5e-72. With arg, the numbers are a length and an angle.
    const struct { const char* text; double real, imaginary; int32_t isWhole; } cases[] = {
        {"1+2i", 1, 2, 1}, {"1 - 2 i ", 1, -2, 1}, {"3i", 0, 3, 1}, {"2 arg 0", 2, 0, 1}, {"1", 1, 0, 1},
        {"1+2", 1, 2, 0}, {"1.5k + 2mi", 1500, 0.002, 1}, {"1 + -2i", 1, -2, 1}, {"2k ARG 0", 2000, 0, 1},
        {"1e2+3e-1i", 100, 0.3, 1}, {"1 2i x", 1, 2, 0}, {"1.0E+0 -2.0E+0 i", 1, -2, 1},
        {"-Inf +Inf i", -INFINITY, INFINITY, 1}, {"1.5E -72M i", 1.5e18, -72e6, 1}, {"-1E +2E i", -1e18, 2e18, 1},
    };
    for (const auto& c : cases) {
        double z[2] = {};
        EXPECT_EQ(TextToNum(c.text, StrLen(c.text), cD, z, 0), c.isWhole) << c.text;
        EXPECT_DOUBLE_EQ(z[0], c.real) << c.text;
        EXPECT_DOUBLE_EQ(z[1], c.imaginary) << c.text;
    }
    double z[2] = {};
    EXPECT_EQ(TextToNum("1+x", 3, cD, z, 0), 0);
    // A sign that no number follows makes the imaginary part a NaN.
    EXPECT_TRUE(std::isnan(z[1]));
    int16_t kCode = 203;
    // The format is passed by address because the call may replace it. For a complex number 203
    // becomes -3, and the text is read all the same.
    EXPECT_EQ(NarrowStringToNumCore("1", 1, cD, z, &kCode, '.'), 1);
    EXPECT_EQ(kCode, -3);
}

TEST(TextToNum, ReadsComplexNumbersAtACursor)
{
    // The second part counts only with both its sign and its i; otherwise the cursor stays behind
    // the first number, as in "1 2i" and "1 +2". An i that begins a word, as in "3 items", does
    // not count either.
    const struct { const char* text; int32_t allow; double real, imaginary; int32_t read; } cases[] = {
        {"1 + 2.5i rest", 0, 1, 2.5, 8}, {"3i", 0, 0, 3, 2}, {"1 2i", 0, 1, 0, 1}, {"1 +2", 0, 1, 0, 1}, {"3 items", 0, 3, 0, 1}, {"1 - x", 0, 1, 0, 1},
        {"1.5 +NaN i", 0, 1.5, NAN, 10}, {"NaN -Inf i,", 0, NAN, -INFINITY, 10}, {"1.0 +-2.0E-2 i", 0, 1, -0.02, 14}, {"2 arg 0 x", 0, 2, 0, 7},
        {"1.5k +2.0m i", kAllowSIPrefix, 1500, 0.002, 12}, {"1.5k +2.0m i", 0, 1.5, 0, 3}, {"x", 0, 7, 7, 0},
    };
    for (const auto& c : cases) {
        const uint8_t* cursor = Bytes(c.text);
        // The sevens show that a text without a number leaves both parts untouched.
        double z[2] = {7, 7};
        SciStrToComplex(&cursor, StrLen(c.text), cD | c.allow, z, '.');
        EXPECT_EQ(cursor - Bytes(c.text), c.read) << c.text;
        // A NaN is recognized by being unequal to itself, as a plain comparison with the expected
        // NaN would fail.
        EXPECT_TRUE(z[0] == c.real || (z[0] != z[0] && c.real != c.real)) << c.text;
        EXPECT_TRUE(z[1] == c.imaginary || (z[1] != z[1] && c.imaginary != c.imaginary)) << c.text;
    }
}

TEST(SIPrefix, BecomesAnExponent)
{
    // Spaces are dropped and the prefix becomes its power of ten, so da gives e+1. The result is
    // empty if there is no prefix, no digits before it, or something else behind it.
    const struct { const char *text, *rewritten; } cases[] = {
        {"3 u", "3e-6"}, {"1.5 k", "1.5e+3"}, {"- 2m ", "-2e-3"}, {"10 da", "10e+1"}, {"1Y", "1e+24"}, {"5", ""},
        {"2 kX", ""}, {"inf k", ""}, {"k", ""}, {"", ""},
    };
    for (const auto& c : cases) {
        char text[32];
        int32_t length = PrefixToExponent(c.text, StrLen(c.text), text, sizeof text, '.');
        EXPECT_EQ(std::string(text, size_t(length)), c.rewritten) << c.text;
        // The room needed goes by the length of the source, not of the result: "3 u" is refused
        // with 6 bytes although "3e-6" has only 4 characters.
        EXPECT_EQ(PrefixToExponent(c.text, StrLen(c.text), text, StrLen(c.text) + 3, '.'), 0);
    }
    char text[16];
    EXPECT_EQ(ComplexPrefixToExponent("1k+2mi", 6, text, sizeof text, '.'), 10);
    EXPECT_STREQ(text, "1e+3+2e-3i");
    // The result has 10 characters, so a buffer of 10 has no room for the closing zero.
    EXPECT_EQ(ComplexPrefixToExponent("1k+2mi", 6, text, 10, '.'), 0);
}
