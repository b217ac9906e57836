/*
 * Checks the fixed-point value FXP: conversion from and to doubles, negation, comparison, change
 * of format, sums and the choice of an encoding. A value is its word times 2^(integer word length
 * - word length), and many tables compare the text from Shown, which holds the word, both lengths
 * and the signedness. Two tests use random numbers with a fixed seed and take the processor's
 * floating-point results as the reference. Where assertions matter, a Reports object collects
 * their messages while it lives.
 */
#include "types/fixedpoint/FXP.h"
#include "types/fixedpoint/FixedPointText.h"
#include <cmath>
#include <gtest/gtest.h>
#include <limits>
#include <random>
#include <vector>

static constexpr double kInfinity = std::numeric_limits<double>::infinity();
static FXP Signed(int64_t bits, int32_t wl, int32_t iwl) { return FXP::InitSignedFromBits(bits, wl, iwl); }
static FXP Unsigned(uint64_t bits, int32_t wl, int32_t iwl) { return FXP::InitFromBits(bits, wl, iwl, false); }

namespace {
// Redirects the assertions of FXP into a list for the lifetime of the object. The list is static
// because Catch is registered as a plain function and has no object to write to, so two of these
// must not overlap: the second would clear the list, and the first to go would unregister the
// function.
struct Reports {
    Reports() { FXP::registerAssertFunction(Catch); s_texts.clear(); }
    ~Reports() { FXP::registerAssertFunction(nullptr); }
    static void Catch(const char* file, uint32_t line, const char*, const char* message)
    {
        // The condition text is left out, so the checks depend on the file, the line and the
        // message.
        s_texts.push_back(std::string(file) + ":" + std::to_string(line) + " " + message);
    }
    static inline std::vector<std::string> s_texts;
};
}  // namespace

TEST(FXP, DoublesBecomeTheirShortestWord)
{
    // Zero bits at the end of the word are dropped, and positive values become unsigned. -0.75 is
    // -3 * 2^-2, which takes three bits with the sign, one of them before the point. Infinities
    // become the largest word of their sign with an integer word length of 32767, and NaN becomes
    // an unsigned zero.
    const struct {
        double value;
        const char* shown;
    } cases[] = {
        {1, "1 1/1u"},    {3, "3 2/2u"},          {0.1, "3602879701896397 52/-3u"}, {-1, "-1 1/1s"},
        {-0.75, "-3 3/1s"}, {-0.5, "-1 1/0s"},    {0, "0 1/1s"},                    {-0.0, "0 1/1s"},
        {NAN, "0 1/1u"},  {kInfinity, "18446744073709551615 64/32767u"},            {-kInfinity, "-9223372036854775808 64/32767s"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Shown(FXP::InitFromFloat64(c.value)), c.shown) << c.value;
}

TEST(FXP, DoublesComeBackExactly)
{
    const Reports reports;
    for (double value : {1.0, -1.0, 0.1, -1e300, 5e-324, -2.5e-310, 1.7976931348623157e308, kInfinity, -kInfinity, 0x1p64})
        EXPECT_EQ(FXP::InitFromFloat64(value).ToFloat64(), value);
    // 2^64 - 1 needs 64 bits and a double has 53, so it rounds up to 2^64.
    EXPECT_EQ(Unsigned(~0ull, 64, 64).ToFloat64(), 0x1p64);
    EXPECT_EQ(Unsigned(0x8000000000000401, 64, 64).ToFloat64(), 0x1.0000000000001p63);  // more than a half is dropped
    EXPECT_TRUE(Reports::s_texts.empty());
}

TEST(FXP, NegationHoldsItsResult)
{
    // 128 doesn't fit into eight signed bits, so the result turns unsigned. 255 needs a sign bit
    // and grows to nine bits. A word of 64 bits can't grow, so a value too large for it loses its
    // last bit, rounded to even, and the integer word length becomes 65.
    const struct {
        FXP value;
        const char* shown;
    } cases[] = {
        {Signed(-128, 8, 8), "128 8/8u"},
        {Signed(5, 8, 4), "-5 8/4s"},
        {Unsigned(255, 8, 8), "-255 9/9s"},
        {FXPZero, "0 1/1u"},
        {Unsigned(1ull << 62, 64, 64), "-4611686018427387904 64/64s"},
        {Unsigned(~0ull, 64, 64), "-9223372036854775808 64/65s"},          // exactly a half is dropped, and the last bit is odd
        {Unsigned((1ull << 63) + 1, 64, 64), "-4611686018427387904 64/65s"},  // exactly a half is dropped, and the last bit is even
    };
    for (const auto& c : cases)
        EXPECT_EQ(Shown(c.value.Negate()), c.shown) << Shown(c.value);
}

TEST(FXP, FractionKeepsTheSign)
{
    // The fraction is what remains after cutting toward zero: -2.75 gives -0.75, where rounding
    // down would give 0.25.
    for (const auto& [value, fraction] : std::vector<std::pair<double, double>>{{-2.75, -0.75}, {5, 0}, {0.375, 0.375}, {12, 0}, {3.5, 0.5}})
        EXPECT_EQ(FXP::InitFromFloat64(value).FractionalPart().ToFloat64(), fraction);
    // 12 is binary 1100. Without its leading and trailing zeros the word is 3 in two bits, and the
    // integer word length of 4 puts it back to 12.
    EXPECT_EQ(Shown(Signed(12, 16, 16).Normalize()), "3 2/4u");
    EXPECT_EQ(Shown(Signed(-32768, 16, 8).Normalize()), "-1 1/8s");
}

TEST(FXP, ComparesByValueWhateverTheFormats)
{
    // The rows are in ascending order. The numbers in one row are equal.
    const std::vector<std::vector<FXP>> rows = {
        {FXP::InitFromFloat64(-kInfinity)},
        {Signed(-1, 1, 100)},
        {Signed(-128, 8, 8), Signed(-1, 1, 8)},
        {Signed(-1, 8, 8), Signed(-1, 1, 1), FXP(-1)},
        {Signed(-1, 1, -300)},
        {FXPZero, FXP(0), Signed(0, 8, 50), Unsigned(0, 64, -50)},
        {FXP::PowerOfTwo(-300)},
        {FXPOne, FXP(1), Unsigned(1ull << 63, 64, 1)},
        {FXP(2), Unsigned(1, 1, 2)},
        {Unsigned(~0ull, 64, 2)},
        {FXP(4), Unsigned(4, 3, 3)},
        {FXP::InitFromFloat64(kInfinity)},
    };
    // Each pair is compared in both orders and each value with itself. The expected result is 1, 0
    // or -1 from the row numbers alone, so a new row has to go to its sorted place.
    for (size_t i = 0; i < rows.size(); i++)
        for (size_t j = 0; j < rows.size(); j++)
            for (const FXP& a : rows[i])
                for (const FXP& b : rows[j])
                    EXPECT_EQ(FXP::Compare(a, b), (i > j) - (i < j)) << Shown(a) << " and " << Shown(b);
}

struct ConvertCase {
    FXP source;
    int32_t wl, iwl;
    bool isSigned;
    int32_t overflowMode, quantizationMode;
    // Holds the result's word as a signed number, so 64 one bits are written as -1 and 2^63 as
    // INT64_MIN.
    int64_t bits;
    bool overflowed;
};

TEST(FXP, ConvertsRoundedOnceAndKeptToTheFormat)
{
    const auto real = FXP::InitFromFloat64;
    // Rounding comes before the range check: 255.75 is rounded to 256, which overflows eight
    // unsigned bits and gives 0 when wrapped and 255 when saturated. Wrapping keeps the low bits,
    // so 300 becomes 300 - 256 = 44 and a signed 200 becomes -56. The two half modes differ on
    // ties: 2.5 gives 2 to even and 3 upwards, while -2.5 gives -2 in both.
    const ConvertCase cases[] = {
        {real(2.5), 8, 8, true, kWrap, kRoundHalfEven, 2, false},
        {real(3.5), 8, 8, true, kWrap, kRoundHalfEven, 4, false},
        {real(-2.5), 8, 8, true, kWrap, kRoundHalfEven, -2, false},
        {real(-2.5), 8, 8, true, kWrap, kRoundHalfUp, -2, false},
        {real(2.5), 8, 8, true, kWrap, kRoundHalfUp, 3, false},
        {real(-2.5), 8, 8, true, kWrap, kRoundTowardZero, -2, false},
        {real(-2.5), 8, 8, true, kWrap, kTruncate, -3, false},
        {real(-2.5), 8, 8, true, kWrap, kRoundTowardPosInf, -2, false},
        {real(2.5), 8, 8, true, kWrap, kRoundTowardPosInf, 3, false},
        // Far below the value of the last bit
        {real(0x1p-200), 8, 8, true, kWrap, kRoundTowardPosInf, 1, false},
        {real(0x1p-200), 8, 8, true, kWrap, kRoundTowardNegInf, 0, false},
        {real(-0x1p-200), 8, 8, true, kWrap, kRoundTowardNegInf, -1, false},
        {real(-0x1p-200), 8, 8, true, kWrap, kRoundHalfEven, 0, false},
        {Signed(INT64_MIN, 64, 0), 8, 8, true, kWrap, kRoundHalfEven, 0, false},   // minus one half
        {Signed(INT64_MIN, 64, -1), 8, 8, true, kWrap, kRoundHalfEven, 0, false},
        {Unsigned(~0ull, 64, 64), 64, 65, false, kWrap, kRoundHalfUp, INT64_MIN, false},
        // Outside of the range
        {FXP(300), 8, 8, false, kWrap, kTruncate, 44, true},
        {FXP(300), 8, 8, false, kSaturate, kTruncate, 255, true},
        {FXP(-1), 8, 8, false, kWrap, kTruncate, 255, true},
        {FXP(-1), 8, 8, false, kSaturate, kTruncate, 0, true},
        {FXP(200), 8, 8, true, kWrap, kTruncate, -56, true},
        {FXP(256), 8, 8, true, kWrap, kTruncate, 0, true},
        {real(0x1p100), 8, 8, true, kWrap, kTruncate, 0, true},
        {real(255.75), 8, 8, false, kSaturate, kRoundHalfEven, 255, true},
        {real(255.75), 8, 8, false, kWrap, kRoundHalfEven, 0, true},
        {real(-kInfinity), 8, 8, true, kSaturate, kRoundHalfEven, -128, true},
        {real(kInfinity), 64, 64, false, kSaturate, kRoundHalfEven, -1, true},
    };
    const Reports reports;
    for (const ConvertCase& c : cases) {
        // Starts with the opposite of the expected flag, so that the check fails if the conversion
        // leaves it unwritten.
        bool overflowed = !c.overflowed;
        const FXP result = FXP::ConvertFormat(c.source, c.wl, c.iwl, c.isSigned, OverflowMode(c.overflowMode), QuantizationMode(c.quantizationMode), nullptr, nullptr, &overflowed);
        EXPECT_EQ(int64_t(result.Bits()), c.bits) << Shown(c.source) << " by " << c.quantizationMode;
        EXPECT_EQ(overflowed, c.overflowed) << Shown(c.source) << " by " << c.overflowMode;
    }
    // Overflow and rounding that the caller's modes allow must not raise an assertion.
    EXPECT_EQ(Reports::s_texts, std::vector<std::string>());
}

TEST(FXP, RangeLimitsAreRoundedInwards)
{
    // 8/6 has two bits behind the point, so the steps are 0.25. The lower limit 0.3 goes up to 0.5
    // and the upper limit 0.7 goes down to 0.5, which leaves 0.5 as the one possible result.
    // Rounding 0.3 to the nearest step would give 0.25 and let a value below the limit through.
    const FXP min = FXP::InitFromFloat64(0.3), max = FXP::InitFromFloat64(0.7);
    for (double value : {0.1, 0.5, 0.9})
        EXPECT_EQ(FXP::ConvertFormat(FXP::InitFromFloat64(value), 8, 6, false, kSaturate, kRoundHalfEven, &min, &max).ToFloat64(), 0.5);
}

// Compares the results with numbers that the processor has rounded.
TEST(FXP, ConvertsLikeFloatingPoint)
{
    std::mt19937 random(1);
    for (int i = 0; i < 2000; i++) {
        const int32_t iwl = int32_t(random() % 80) - 30;
        // The shift by 11 to 63 bits leaves at most 53 bits with the sign, which fit both the
        // source format and a double without rounding.
        const int64_t word = int64_t(uint64_t(random()) << 32 | random()) >> (11 + random() % 53);
        const FXP source = Signed(word, 53, iwl);
        const FXP result = FXP::ConvertFormat(source, 20, 10, true, kSaturate, kRoundHalfEven);
        // The source is word * 2^(iwl - 53), and the result has ten bits behind the point, hence
        // the + 10. nearbyint rounds ties to even in the default rounding mode, and the clamp is
        // the range of 20 signed bits.
        const double expected = std::clamp(std::nearbyint(std::ldexp(double(word), iwl - 53 + 10)), -0x1p19, 0x1p19 - 1);
        ASSERT_EQ(double(int64_t(result.Bits())), expected) << Shown(source);
    }
}

TEST(FXP, ReportsWhatOughtNotToHappen)
{
    const Reports reports;
    // Each of these three breaks one precondition: a word length of 0, a value above 127 in eight
    // signed bits, and a word length above 64.
    FXP(0, 0, false);
    Signed(128, 8, 8);
    Unsigned(1, 65, 65);
    // A conversion still delivers a result after its report: 2.5 becomes 2, and 300 is held at
    // 255.
    EXPECT_EQ(FXP::ConvertFormat(FXP::InitFromFloat64(2.5), 8, 8, false, kShouldntOverflow, kShouldntQuantize).Bits(), 2u);
    EXPECT_EQ(FXP::ConvertFormat(FXP(300), 8, 8, false, kShouldntOverflow, kTruncate).Bits(), 255u);
    FXP::ConvertFormat(FXPOne, 8, 8, false, OverflowMode(3), kTruncate);
    // The reports have to come in the order of the calls above. The texts contain the line numbers
    // that the assertions pass, so they must follow when those change.
    EXPECT_EQ(Reports::s_texts,
              (std::vector<std::string>{"FXP:609 Wordlenth out of range", "FXP:1171 Value out of range", "FXP:1168 Wordlength out of range",
                                        "FXP:950 Quantization possible though caller didn't think so.",
                                        "FXP:1090 Overflow possible though caller didn't think so.", "FXP:1103 Unexpected Overflow Mode"}));
}

TEST(FXP, SmallestEncodingForARange)
{
    // The step is the largest power of two not above delta: 0.3 gives 0.25, so 0 to 1 takes two
    // bits behind the point and one before it. The limits are rounded to that step first, so 255.5
    // with step 1 counts as 256 and needs nine bits. The word length may exceed 64, as 1e30 shows.
    const struct {
        double min, max, delta;
        int32_t wl, iwl;
        bool isSigned;
    } cases[] = {
        {0, 255, 1, 8, 8, false},     {-128, 127, 1, 8, 8, true},    {-128, 128, 1, 9, 9, true},   {0, 1, 0.3, 3, 1, false},
        {-0.1, 0, 0.5, 1, 0, true},   {-129, 0, 1, 9, 9, true},      {0, 255.5, 1, 9, 9, false},   {0, 0.1, 2, 1, 2, false},
        {0, 1e30, 1, 100, 100, false}, {0, 0, 1, 1, 1, false},       {-3, -3, 1, 3, 3, true},
    };
    for (const auto& c : cases) {
        const FXPEncoding found = FXPEncodingForRange(FXP::InitFromFloat64(c.min), FXP::InitFromFloat64(c.max), FXP::InitFromFloat64(c.delta));
        EXPECT_EQ(found.wordLength, c.wl) << c.min << " to " << c.max;
        EXPECT_EQ(found.integerWordLength, c.iwl) << c.min << " to " << c.max;
        EXPECT_EQ(found.isSigned, c.isSigned);
    }
}

TEST(FXP, DecimalDigitsOfAFormat)
{
    // Each bit behind the point adds one decimal digit: 16/8 has eight of them plus three digits
    // for 255, which makes 11. The format far below the point gives INT32_MAX.
    const struct {
        int32_t wl, iwl, digits;
    } cases[] = {{16, 8, 11}, {8, 8, 3}, {8, 12, 3}, {64, 64, 20}, {1, 0, 1}, {8, -2, 10}, {64, -2000, INT32_MAX}};
    for (const auto& c : cases)
        EXPECT_EQ(FXPDecimalDigitsForAutoPrecision(c.wl, c.iwl), c.digits) << c.wl << "/" << c.iwl;
}

TEST(FXP, SumsAreExactOrRoundedOnce)
{
    // large and small lie 70 bits apart, so their exact sum doesn't fit into a 64-bit word and the
    // mode decides. Upwards, 2^60 becomes 2^60 + 2^-3, the next value that 64/61 can hold. ones +
    // half is 2^64 - 0.5, which rounds to 2^64 and is stored as a single bit.
    const FXP one = Unsigned(1, 1, 1), half = Unsigned(1, 1, 0), large = FXP::PowerOfTwo(60), small = FXP::PowerOfTwo(-10);
    const FXP ones = Unsigned(~uint64_t(0), 64, 64), tiny = FXP::PowerOfTwo(-200);
    const struct {
        FXP a, b;
        bool subtract;
        int32_t mode;
        const char* shown;
    } cases[] = {
        {one, one, false, kRoundHalfEven, "1 1/2u"},
        {half, half, true, kRoundHalfEven, "0 1/1u"},
        {one, Unsigned(1, 1, 2), true, kRoundHalfEven, "-1 1/1s"},
        {Signed(-128, 8, 8), one, true, kRoundHalfEven, "-129 9/9s"},
        {large, small, false, kRoundHalfEven, "1 1/61u"},
        {large, small, false, kRoundTowardNegInf, "1 1/61u"},
        {large, small, false, kRoundTowardPosInf, "9223372036854775809 64/61u"},
        {ones, half, false, kRoundHalfEven, "1 1/65u"},
        {one, tiny, true, kRoundTowardNegInf, "0 1/1u"},
        {one, tiny, true, kRoundHalfEven, "1 1/1u"},
        {one, tiny, true, kRoundTowardPosInf, "1 1/1u"},
        {tiny, one, true, kRoundHalfEven, "-1 2/2s"},
        {FXPZero, tiny, true, kRoundHalfEven, "-1 2/-198s"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Shown(c.subtract ? FXP::Subtract(c.a, c.b, QuantizationMode(c.mode)) : FXP::Add(c.a, c.b, QuantizationMode(c.mode))), c.shown) << &c - cases;
    // Created after the table, so that the list holds just the report of the next sum.
    Reports reports;
    // Add reports kRoundHalfUp as unexpected, yet the exact sum 2 comes back.
    EXPECT_EQ(Shown(FXP::Add(one, one, kRoundHalfUp)), "1 1/2u");
    EXPECT_EQ(Reports::s_texts, (std::vector<std::string>{"FXP:1652 Unexpected quantization mode: "}));
}

// The doubles have few bits, so their sums are exact.
TEST(FXP, SumsLikeFloatingPoint)
{
    std::mt19937_64 random(7);
    for (int32_t left = 5000; left > 0; left--) {
        // The lowest bit is at least 2^-10 and a sum stays within 2^41, so 53 bits hold each
        // result exactly.
        const double a = std::ldexp(double(int32_t(random())) , int32_t(random() % 20) - 10), b = std::ldexp(double(int32_t(random())), int32_t(random() % 20) - 10);
        const FXP x = FXP::InitFromFloat64(a), y = FXP::InitFromFloat64(b);
        ASSERT_EQ(FXP::Add(x, y, kRoundHalfEven).ToFloat64(), a + b) << a << " + " << b;
        ASSERT_EQ(FXP::Subtract(x, y, kRoundHalfEven).ToFloat64(), a - b) << a << " - " << b;
    }
}
