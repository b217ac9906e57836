/*
 * Checks the conversion of fixed-point values to decimal, binary, octal and hexadecimal text and
 * back. The readers stop at the first character that doesn't fit and tell how many they used, so
 * the tables hold that count next to the value. The last test ties both directions together:
 * random values in random formats have to survive the way through the text unchanged.
 */
#include "types/fixedpoint/FXPText.h"
#include "types/fixedpoint/FixedPointText.h"
#include <cmath>
#include <gtest/gtest.h>
#include <random>

TEST(FXPText, ShowsDecimalNumbers)
{
    // A precision of -1 shows all digits. Ties go to the even digit, so 0.125 gives 0.12 and 0.375
    // gives 0.38. A carry can change the exponent: 999.5 without decimals becomes 1E+3.
    // Engineering exponents are multiples of three, and the prefix notation writes E+0 where no
    // prefix applies.
    static constexpr struct {
        double value;
        int32_t precision, notation;
        const char* text;
    } cases[] = {
        {1234.5625, 2, kFXPPlain, "1234.56"}, {1234.5625, 6, kFXPPlain, "1234.562500"}, {1234.5625, -1, kFXPPlain, "1234.5625"},
        {0.125, 2, kFXPPlain, "0.12"}, {0.375, 2, kFXPPlain, "0.38"}, {-2.5, 0, kFXPPlain, "-2"}, {0, 1, kFXPPlain, "0.0"},
        {999.96875, 1, kFXPPlain, "1000.0"}, {1000, -1, kFXPPlain, "1000"}, {0.0078125, 1, kFXPPlain, "0.0"},
        {1234.5, 2, kFXPScientific, "1.23E+3"}, {1234.5, 1, kFXPEngineering, "1.2E+3"}, {1234.5, 1, kFXPPrefix, "1.2k"},
        {12, 3, kFXPPrefix, "12E+0"}, {0.25, 0, kFXPPrefix, "250m"}, {0, 2, kFXPScientific, "0E+0"}, {999.5, 0, kFXPEngineering, "1E+3"},
        {0.03125, -1, kFXPEngineering, "31.25E-3"}, {0x1p100, 3, kFXPScientific, "1.268E+30"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(FXPToDecimalText(FXP::InitFromFloat64(c.value), c.precision, FXPNotation(c.notation)), c.text);
}

TEST(FXPText, ShowsWords)
{
    // The word is -1 * 2^-2. Its sign bit is repeated up to the point, and 1.11 is -1 + 0.5 + 0.25
    // = -0.25.
    EXPECT_EQ(FXPToBinaryText(FXP::InitFromBits(~0ull, 1, -1, true), '.'), "1.11");
    EXPECT_EQ(FXPToBinaryText(FXP::InitFromBits(1, 1, 3, false), '.'), "100");
    EXPECT_EQ(FXPToBinaryText(FXP::InitFromBits(5, 3, 2, false), '.'), "10.1");
    EXPECT_EQ(FXPToBinaryText(FXP::InitFromBits(5, 3, 2, false), 0), "101");
    // The power behind x2^ is the integer word length minus the word length.
    EXPECT_EQ(FXPToHexText(FXP::InitFromBits(~0ull, 8, 8, true)), "FFx2^0");
    EXPECT_EQ(FXPToHexText(FXP::InitFromBits(5, 3, 2, false)), "5x2^-1");
    EXPECT_EQ(FXPToOctalText(FXP::InitFromBits(0777, 9, 9, false)), "777x2^0");
}

TEST(FXPText, ReadsDecimalNumbers)
{
    // "2E" is 2e18 by its prefix, while the e in "2e" lacks an exponent and stays unread.
    // Exponents too large to hold end at infinity or 0, still with all characters used. With 0
    // fraction bits ties go to even: 2.5 gives 2 and 3.5 gives 4.
    static constexpr struct {
        const char* text;
        double value;
        size_t used;
        int32_t fractionBits = 60;
    } cases[] = {
        {"1.5k", 1500, 4}, {"2E", 2e18, 2}, {"2e", 2, 1}, {"-", -HUGE_VAL, 1}, {"", 0, 0}, {"NaN", 0, 3}, {"-12.25", -12.25, 6},
        {"0.1", 0.1015625, 3, -1}, {"0.5", 0.5, 3, -1}, {"1.5e2x", 150, 5}, {"25e-2", 0.25, 5}, {"1.5 m", 1.5, 3}, {"3da", 30, 3},
        {"2.5", 2, 3, 0}, {"3.5", 4, 3, 0}, {"0.75", 1, 4, 0}, {"1e99999999999", HUGE_VAL, 13}, {"1e-99999999999", 0, 14}, {"-0", 0, 2}, {"\r", 0, 0},
        {"1.2.3", 1.1999999999999999556, 3, 52}, {"18446744073709551616", 0x1p64, 20},
    };
    for (const auto& c : cases) {
        // No row expects 99, so a count that is left unwritten shows up.
        size_t used = 99;
        const FXP value = FXPFromDecimalText(c.text, c.fractionBits, &used);
        EXPECT_EQ(value, FXP::InitFromFloat64(c.value)) << c.text;
        EXPECT_EQ(used, c.used) << c.text;
    }
}

TEST(FXPText, ReadsWords)
{
    // Each digit adds its full number of bits, so "5x2^-1" has four bits, one of them behind the
    // point. A minus adds a sign bit: "-101" takes four. In "128" the 8 is no octal digit, which
    // leaves 12, or ten.
    static constexpr struct {
        const char* text;
        int32_t bitsPerDigit;
        bool isSigned;
        const char* shown;
        size_t used;
    } cases[] = {
        {"FF", 4, true, "-1 8/8s", 2},      {"ff", 4, false, "255 8/8u", 2},  {"5x2^-1", 4, false, "5 4/3u", 6}, {"10.1", 1, false, "5 3/2u", 4},
        {"-101", 1, false, "-5 4/4s", 4},   {"128", 3, false, "10 6/6u", 2}, {"zz", 4, false, "0 1/1u", 0},
    };
    for (const auto& c : cases) {
        size_t used = 99;
        EXPECT_EQ(Shown(FXPFromRadixText(c.text, c.bitsPerDigit, c.isSigned, &used)), c.shown) << c.text;
        EXPECT_EQ(used, c.used) << c.text;
    }
}

TEST(FXPText, ReadsWhatItShows)
{
    std::mt19937_64 random(7);
    for (int32_t i = 0; i < 500; i++) {
        const int32_t wordLength = int32_t(random() % 64) + 1, integerWordLength = int32_t(random() % 100) - 20;
        const FXP format(wordLength, integerWordLength, random() % 2);
        // Extend fits the random bits to the format, since a word outside its range would be
        // reported.
        const FXP value = FXP::InitFromBits(format.Extend(random()), wordLength, integerWordLength, format.IsSigned());
        size_t used = 0;
        for (int32_t notation : {kFXPPlain, kFXPScientific, kFXPEngineering}) {
            const std::string text = FXPToDecimalText(value, -1, FXPNotation(notation));
            // The formats have at most 64 + 20 = 84 bits behind the point, so 120 bits read the
            // text without rounding.
            ASSERT_EQ(FXPFromDecimalText(text, 120, &used), value) << text << " " << Shown(value);
            ASSERT_EQ(used, text.size());
        }
        // The digits are a bit pattern. A negative value must be read as signed, and a positive
        // one as unsigned, or its top bit would turn it negative.
        ASSERT_EQ(FXPFromRadixText(FXPToBinaryText(value, '.'), 1, value.IsNegative(), &used), value) << Shown(value);
        ASSERT_EQ(FXPFromRadixText(FXPToHexText(value), 4, value.IsNegative(), &used), value) << Shown(value);
    }
}
