/*
 * Checks fixed-point division, conversion from floating point and square roots against tables and
 * 64-bit integer arithmetic. Quotients and roots come back as three words, from the overflow down
 * to the low word, and a fourth word that classifies what was dropped below the last place. Divide
 * runs one problem through up to three routines, so a table row must hold for each routine whose
 * operand widths fit. The extended conversion has no table and is compared with the conversion
 * from double.
 */
#include "gencode/FixedPointRoutines.h"
#include "support/DebugLines.h"
#include "core/FloatingPointSupport.h"
#include "types/fixedpoint/FXP.h"
#include <cmath>
#include <gtest/gtest.h>
#include <random>

struct Result {
    uint32_t overflow, high, low, dropped;
    friend bool operator==(const Result&, const Result&) = default;
    friend std::ostream& operator<<(std::ostream& stream, const Result& r)
    {
        return stream << std::hex << r.overflow << " " << r.high << " " << r.low << " " << r.dropped << std::dec;
    }
};

// Divides with each of the three routines that can take the operands.
static std::vector<Result> Divide(int64_t a, int32_t aExp, int64_t b, int32_t bExp, int32_t resultExp)
{
    // The order is fixed: 64 by 64, then 64 by 32, then 32 by 16. A divisor that fits 16 bits also
    // fits 32, so index 2, which tests below rely on, can only be the shortest division.
    std::vector<Result> results;
    Result r;
    const uint32_t aHigh = uint32_t(a >> 32), bHigh = uint32_t(b >> 32);
    RTFXPDiv64by64(aHigh, uint32_t(a), aExp, 1, bHigh, uint32_t(b), bExp, 1, &r.overflow, &r.high, &r.low, resultExp, &r.dropped);
    results.push_back(r);
    if (b == int32_t(b)) {
        RTFXPDiv64by32(aHigh, uint32_t(a), aExp, 1, uint32_t(b), bExp, 1, &r.overflow, &r.high, &r.low, resultExp, &r.dropped);
        results.push_back(r);
    }
    if (a == int32_t(a) && b == int16_t(b)) {
        RTFXPDiv32by16(uint32_t(a), aExp, 1, uint32_t(b), bExp, 1, &r.overflow, &r.high, &r.low, resultExp, &r.dropped);
        results.push_back(r);
    }
    return results;
}

TEST(FixedPointRoutines, DivideExactly)
{
    // A row stands for a * 2^aExp / (b * 2^bExp) in units of 2^resultExp, rounded down. For 28,
    // -2, 2, 1, 0 that is 7 / 4 = 1.75, so low is 1 and the dropped part is above half. -7 by 2 is
    // -3.5, which becomes -4 plus a half, with the sign filling the upper words.
    static constexpr struct {
        int64_t a;
        int32_t aExp;
        int64_t b;
        int32_t bExp, resultExp;
        Result result;
    } cases[] = {
        {7, 0, 2, 0, 0, {0, 0, 3, kFXPHalf}},
        {7, 0, 3, 0, 0, {0, 0, 2, kFXPBelowHalf}},
        {8, 0, 3, 0, 0, {0, 0, 2, kFXPAboveHalf}},
        {1, 0, 3, 0, -4, {0, 0, 5, kFXPBelowHalf}},
        {1, 0, 3, 0, -16, {0, 0, 0x5555, kFXPBelowHalf}},
        {-6, 0, 3, 0, 0, {~0u, ~0u, uint32_t(-2), 0}},
        {-7, 0, 2, 0, 0, {~0u, ~0u, uint32_t(-4), kFXPHalf}},
        {-7, 0, -2, 0, 0, {0, 0, 3, kFXPHalf}},
        {28, 0, 2, 0, 2, {0, 0, 3, kFXPHalf}},
        {28, -2, 2, 1, 0, {0, 0, 1, kFXPAboveHalf}},
        {1, 70, 1, 0, 0, {1, 0, 0, 0}},
        {5, 0, 0, 0, 0, {0x7FFFFFFF, 0, 0, 0}},
        {0, 900, 3, 0, 0, {0, 0, 0, 0}},
        {3, 0, 1, 0, 200, {0, 0, 0, kFXPBelowHalf}},
    };
    for (const auto& c : cases)
        for (const Result& result : Divide(c.a, c.aExp, c.b, c.bExp, c.resultExp))
            EXPECT_EQ(result, c.result) << c.a << " by " << c.b << " to " << c.resultExp;
    // The overflow of the short division is its next digit of 16 bits.
    EXPECT_EQ(Divide(6, 64, 1, 0, 0), (std::vector<Result>{{1, 0, 0, 0}, {1, 0, 0, 0}, {6, 0, 0, 0}}));
    // The lowest 16 bits of 0x10004 are 4, and the 1 above them still shows in the overflow,
    // giving 5.
    EXPECT_EQ(Divide(0x10004, 64, 1, 0, 0)[2].overflow, 5u);
    // 2^67 / 3 is 2^64 times 2.666..., so the overflow is 2, the pattern of 2/3 fills both words
    // and another 2/3 is dropped.
    EXPECT_EQ(Divide(1, 67, 3, 0, 0)[2], (Result{2, 0xAAAAAAAA, 0xAAAAAAAA, kFXPAboveHalf}));
    EXPECT_EQ(Divide(INT64_MIN, 0, 0, 0, 0)[0], (Result{0x80000000, 0, 0, 0}));
}

// Checks that the quotient, the divisor and the dropped part give the dividend again.
TEST(FixedPointRoutines, QuotientsTimesDivisorsAreDividends)
{
    std::mt19937_64 random(5);
    for (int32_t i = 0; i < 2000; i++) {
        // The shift by at least 1 keeps both numbers nonnegative as int64_t. The set lowest bit
        // rules out a zero divisor, and as b is odd, twice the rest can't equal b, so kFXPHalf
        // can't occur.
        const uint64_t a = random() >> (random() % 62 + 1), b = (random() >> (random() % 62 + 1)) | 1;
        const Result r = Divide(int64_t(a), 0, int64_t(b), 0, 0)[0];
        // A quotient that is too large makes the rest wrap around to a huge number, which the next
        // check catches.
        const uint64_t quotient = uint64_t(r.high) << 32 | r.low, rest = a - quotient * b;
        ASSERT_LT(rest, b);
        ASSERT_EQ(r.dropped, rest == 0 ? kFXPExact : 2 * rest > b ? kFXPAboveHalf : kFXPBelowHalf) << a << " by " << b;
        // a >> 32 is below 2^31, so up to 29 more bits still fit in 64. With 5 by 3 and 2 more
        // bits, the quotient is 20 / 3, so 6.
        const int32_t more = int32_t(random() % 30);
        const Result fine = Divide(int64_t(a >> 32), 0, int64_t(b >> 32 | 1), 0, -more)[0];
        ASSERT_EQ(uint64_t(fine.high) << 32 | fine.low, ((a >> 32) << more) / (b >> 32 | 1));
    }
}

TEST(FixedPointRoutines, ConvertFloatingPointNumbers)
{
    // The format has 8 bits, 4 of them after the point: 2.5 * 16 = 40, while 100 * 16 = 1600
    // saturates to 127. Negative results are sign-extended to 64 bits.
    static constexpr struct {
        double value;
        int32_t isSigned;
        uint64_t bits;
        uint8_t overflowed;
    } cases[] = {
        {2.5, 1, 40, 0}, {-2.5, 1, uint64_t(-40), 0}, {100, 1, 127, 1}, {HUGE_VAL, 1, 127, 1}, {-HUGE_VAL, 1, uint64_t(-128), 1},
        {NAN, 1, 127, 1}, {NAN, 0, 0, 0}, {-1, 0, 0, 1},
    };
    for (const auto& c : cases) {
        uint32_t high = 0, low = 0;
        uint8_t overflowed = 9;
        RTFXPFloat64ToFXP(&high, &low, &overflowed, 8, 4, c.isSigned, kSaturate, kRoundHalfEven, c.value);
        EXPECT_EQ(uint64_t(high) << 32 | low, c.bits) << c.value;
        EXPECT_EQ(overflowed, c.overflowed) << c.value;
        RTFXPFloat32ToFXP(&high, &low, nullptr, 8, 4, c.isSigned, kWrap, kRoundHalfEven, 1.5f);
        EXPECT_EQ(low, 24u);
    }
}

TEST(FixedPointRoutines, ConvertExtendedNumbers)
{
    for (const double value : {2.5, -2.5, 0.0, 100.0, -HUGE_VAL, 0.0625}) {
        uint64_t ext[2];
        Float64ToFloatExt(&value, ext);
        uint32_t high = 0, low = 0, expectedHigh = 0, expectedLow = 0;
        uint8_t overflowed = 9, expected = 9;
        RTFXPFloatExtToFXP(ext, &high, &low, &overflowed, 8, 4, 1, kSaturate, kRoundHalfEven);
        RTFXPFloat64ToFXP(&expectedHigh, &expectedLow, &expected, 8, 4, 1, kSaturate, kRoundHalfEven, value);
        EXPECT_EQ(std::tuple(high, low, overflowed), std::tuple(expectedHigh, expectedLow, expected)) << value;
    }
}

TEST(FixedPointRoutines, RootsOfRadicands)
{
    // The radicand counts units of 2^lowExp and the root units of 2^resultExp: 9 with -2 is 2.25,
    // whose root 1.5 gives 1 and a half. 56 and 57 lie on either side of 7.5 squared, 56.25.
    static constexpr struct {
        uint64_t radicand;
        int32_t lowExp, resultExp;
        Result result;
    } cases[] = {
        {49, 0, 0, {0, 0, 7, 0}},
        {50, 0, 0, {0, 0, 7, kFXPBelowHalf}},
        {56, 0, 0, {0, 0, 7, kFXPBelowHalf}},
        {57, 0, 0, {0, 0, 7, kFXPAboveHalf}},
        {9, -2, 0, {0, 0, 1, kFXPHalf}},
        {2, 0, -30, {0, 0, 1518500249, kFXPAboveHalf}},
        {2, 1, 0, {0, 0, 2, 0}},
        {uint64_t(1) << 62, 0, -40, {1, 0, 0, 0}},
        {UINT64_MAX, 0, 0, {0, 0, 0xFFFFFFFF, kFXPAboveHalf}},
    };
    for (const auto& c : cases) {
        uint32_t scratch[64];
        Result r = {9, 9, 9, 9};
        RTFXPSqrt(uint32_t(c.radicand >> 32), uint32_t(c.radicand), c.lowExp, c.lowExp + 63, &r.overflow, &r.high, &r.low, c.resultExp, &r.dropped,
                  scratch, sizeof scratch);
        EXPECT_EQ(r, c.result) << c.radicand;
    }
    Result r = {9, 9, 9, 9};
    uint32_t scratch[4];
    DebugLines lines;
    // With only 16 bytes of scratch for 64 bits of radicand, the routine reports the shortage and
    // leaves the outputs untouched, so the nines remain.
    RTFXPSqrt(0, 4, 0, 63, &r.overflow, &r.high, &r.low, -1, &r.dropped, scratch, sizeof scratch);
    EXPECT_EQ(r, (Result{9, 9, 9, 9}));
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{2, "No enough memory in the KQ data space for sqrt"}}));
    // The same 16 bytes are enough for this narrower range of exponents. The root 2 is far below
    // the unit 2^9, and all four words, the dropped one included, become zero.
    RTFXPSqrt(0, 4, 0, 2, &r.overflow, &r.high, &r.low, 9, &r.dropped, scratch, sizeof scratch);
    EXPECT_EQ(r, (Result{0, 0, 0, 0}));
}
