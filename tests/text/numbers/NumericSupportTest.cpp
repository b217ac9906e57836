/*
 * Checks the conversion between numeric types by type code, the classification of floating-point
 * numbers, and the flattened 16-byte form of extended values. Most tests walk a table of inputs
 * and expected results, and many conversions go through the Convert helper. The last test ties
 * ConvertNumRun to ConvertNum by comparing their output bytes for each pair of types from iB to
 * cX.
 */
#include "support/DebugLines.h"
#include "core/FloatingPointSupport.h"
#include "text/numbers/FloatClass.h"
#include "text/numbers/NumericSupport.h"
#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <limits>

constexpr double kNotANumber = std::numeric_limits<double>::quiet_NaN();

// ConvertNum sees only addresses and type codes, so the caller must choose From and To to fit the
// codes passed along with them.
template <class To, class From> static To Convert(int32_t fromType, From value, int32_t toType)
{
    To result;
    ConvertNum(fromType, &value, toType, &result);
    return result;
}

TEST(ConvertNum, WrapsIntegers)
{
    // Integers keep their low bits and are not pinned: 300 - 256 = 44, and further down 70000 -
    // 65536 = 4464.
    EXPECT_EQ(Convert<uint8_t>(iW, int16_t(300), uB), 44);
    // The source type decides how a value is widened: the signed -1 is extended with one bits,
    // while the unsigned 255 on the next line is extended with zeros.
    EXPECT_EQ(Convert<uint64_t>(iL, int32_t(-1), uQ), UINT64_MAX);
    EXPECT_EQ(Convert<int64_t>(uB, uint8_t(255), iQ), 255);
    EXPECT_EQ(Convert<uint16_t>(iL, int32_t(70000), uW), 4464);
    EXPECT_EQ(Convert<int32_t>(0x10 | uL, uint32_t(5), iL), 5);  // the type code has flags above its low bits
}

TEST(ConvertNum, RoundsAndPinsRealNumbers)
{
    // Halves go to the even neighbour: 2.5 gives 2, 3.5 gives 4 and 254.5 gives 254. A value
    // outside the range of a type is pinned to the nearer limit, so 3e9 becomes INT32_MAX but
    // stays 3000000000 as uint32. A NaN gives the maximum of the type.
    struct { double x; int8_t b; uint8_t ub; int16_t w; uint16_t uw; int32_t l; uint32_t ul; int64_t q; uint64_t uq; } cases[] = {
        {2.5, 2, 2, 2, 2, 2, 2, 2, 2},
        {3.5, 4, 4, 4, 4, 4, 4, 4, 4},
        {-0.5, 0, 0, 0, 0, 0, 0, 0, 0},
        {-2.5, -2, 0, -2, 0, -2, 0, -2, 0},
        {0.51, 1, 1, 1, 1, 1, 1, 1, 1},
        {254.5, 127, 254, 254, 254, 254, 254, 254, 254},
        {-128.4, -128, 0, -128, 0, -128, 0, -128, 0},
        {2147483646.5, 127, 255, 32767, 65535, 2147483646, 2147483646u, 2147483646, 2147483646},
        {3e9, 127, 255, 32767, 65535, INT32_MAX, 3000000000u, 3000000000, 3000000000},
        {0x1p52 + 1, 127, 255, 32767, 65535, INT32_MAX, UINT32_MAX, (1ll << 52) + 1, (1ull << 52) + 1},
        {0x1p63, 127, 255, 32767, 65535, INT32_MAX, UINT32_MAX, INT64_MAX, 1ull << 63},
        {0x1p64, 127, 255, 32767, 65535, INT32_MAX, UINT32_MAX, INT64_MAX, UINT64_MAX},
        {-1e30, -128, 0, -32768, 0, INT32_MIN, 0, INT64_MIN, 0},
        {kNotANumber, 127, 255, 32767, 65535, INT32_MAX, UINT32_MAX, INT64_MAX, UINT64_MAX},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Convert<int8_t>(fD, c.x, iB), c.b) << c.x;
        EXPECT_EQ(Convert<uint8_t>(fX, c.x, uB), c.ub) << c.x;
        EXPECT_EQ(Convert<int16_t>(fD, c.x, iW), c.w) << c.x;
        EXPECT_EQ(Convert<uint16_t>(fD, c.x, uW), c.uw) << c.x;
        // The int32, uint32 and int64 columns are checked through the direct functions and the
        // others through ConvertNum, so both ways must follow the same rounding rules.
        EXPECT_EQ(Float64ToInt32(c.x), c.l) << c.x;
        EXPECT_EQ(Float64ToUInt32(c.x), c.ul) << c.x;
        EXPECT_EQ(FloatExtToInt64(c.x), c.q) << c.x;
        EXPECT_EQ(Convert<uint64_t>(fD, c.x, uQ), c.uq) << c.x;
    }
    // UINT64_MAX needs 64 significant bits and a double has 53, so it is rounded up to 2^64.
    EXPECT_EQ(Convert<double>(uQ, UINT64_MAX, fD), 0x1p64);
    EXPECT_EQ(Convert<float>(fD, 0.1, fS), 0.1f);
}

TEST(ConvertNum, TakesComplexNumbersApart)
{
    struct Complex { double real, imaginary; };
    struct ComplexSingle { float real, imaginary; };
    // Going from complex to real keeps the real part and drops the 5. The other way, below, sets
    // the imaginary part to 0.
    EXPECT_EQ(Convert<float>(cD, Complex{0.1, 5}, fS), 0.1f);
    Complex z = Convert<Complex>(fS, 1.5f, cX);
    EXPECT_EQ(z.real, 1.5);
    EXPECT_EQ(z.imaginary, 0);

    // Source and destination share one address here, so the conversion must work in place.
    union { Complex wide; ComplexSingle narrow; } place = {{1.5, -2.5}};
    ConvertNum(cD, &place, cS, &place);
    EXPECT_EQ(place.narrow.real, 1.5f);
    EXPECT_EQ(place.narrow.imaginary, -2.5f);
    // Widening in place is the harder direction: the wide real part covers bytes 0 to 7, where
    // both narrow parts lie, so both must be read before the first is written.
    ConvertNum(cS, &place, cX, &place);
    EXPECT_EQ(place.wide.real, 1.5);
    EXPECT_EQ(place.wide.imaginary, -2.5);
}

TEST(ConvertNum, ReportsWhatIsNoNumber)
{
    DebugLines lines;
    int32_t value = 7;
    ConvertNum(iL, nullptr, iL, &value);
    ConvertNum(15, &value, iL, &value);
    ConvertNum(iL, &value, 0x121, &value);  // type codes end at 30, though the low bits here mean int8
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDAbort, "ConvertNum called with Empty Data"},
                                                    {kDAbort, "type not yet supported"},
                                                    {kDAbort, "ConvertNum called with non-numeric"}}));
}

TEST(FloatingPointSupport, ClassifiesNumbers)
{
    // The second classification is coarser: both kinds of NaN are kNaN, and zeros, denormals and
    // normal numbers are all kFinite. The first pattern is a signaling NaN because the top bit of
    // its fraction is clear.
    struct { double x; int32_t fpClass, floatClass; } cases[] = {
        {std::bit_cast<double>(0x7FF0000000000001ull), kFPSignalingNaN, kNaN},
        {-kNotANumber, kFPQuietNaN, kNaN},
        {gDNegInfinity, kFPNegInfinity, kNegInfinity}, {gDInfinity, kFPPosInfinity, kInfinity},
        {-5e-324, kFPNegDenormal, kFinite}, {5e-324, kFPPosDenormal, kFinite},
        {-0.0, kFPNegZero, kFinite}, {0.0, kFPPosZero, kFinite}, {-1, kFPNegNormal, kFinite}, {1, kFPPosNormal, kFinite},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(GetFPClass(c.x), c.fpClass) << c.x;
        EXPECT_EQ(ClassifyFloatNumber(&c.x, fD), c.floatClass) << c.x;
    }
    EXPECT_EQ(ClassifyFloatNumber(&gSNegInfinity, fS), kNegInfinity);
    // The bytes are those of an infinity, but the type says integer, so the result is kFinite.
    EXPECT_EQ(ClassifyFloatNumber(&gDInfinity, iQ), kFinite);
}

// A double, its flattened form of 16 bytes as two halves, and the double that is read back.
struct ExtCase { uint64_t bits, high, low, back; };

TEST(FloatingPointSupport, FlattensExtendedValues)
{
    // The exponent grows from 11 to 15 bits and is rebiased by 16383 - 1023, so 0x3FF becomes
    // 0x3FFF. The fraction moves 4 bits to the right, which pushes the final digit 8 of
    // 0xC00921FB54442D18 to the top of the low half. Denormals become normal: 2^-1074 gets the
    // exponent 16383 - 1074 = 0x3BCD. The field back differs from bits in one row only, the NaN
    // that flattens to all ones.
    const ExtCase cases[] = {
        {0x3FF0000000000000, 0x3FFF000000000000, 0, 0x3FF0000000000000},
        {0x8000000000000000, 0x8000000000000000, 0, 0x8000000000000000},
        {0x0000000000000000, 0, 0, 0},
        {0xC00921FB54442D18, 0xC000921FB54442D1, 0x8000000000000000, 0xC00921FB54442D18},
        {0x7FEFFFFFFFFFFFFF, 0x43FEFFFFFFFFFFFF, 0xF000000000000000, 0x7FEFFFFFFFFFFFFF},
        {0x0000000000000001, 0x3BCD000000000000, 0, 0x0000000000000001},
        {0x8008000000000000, 0xBC00000000000000, 0, 0x8008000000000000},
        {0x000FFFFFFFFFFFFF, 0x3C00FFFFFFFFFFFF, 0xE000000000000000, 0x000FFFFFFFFFFFFF},
        {0x7FF0000000000000, 0x7FFF000000000000, 0, 0x7FF0000000000000},
        {0xFFF0000000000000, 0xFFFF000000000000, 0, 0xFFF0000000000000},
        {0x7FFFFFFF00000000, 0x7FFFFFFFFFFFFFFF, 0xFFFFFFFFFFFFFFFF, 0x7FFFFFFFFFFFFFFF},
        {0x7FF0000000000001, 0x7FFF000000000000, 1, 0x7FF0000000000001},
    };
    for (const ExtCase& c : cases) {
        uint64_t ext[2], back;
        Float64ToFloatExt(reinterpret_cast<const double*>(&c.bits), ext);
        EXPECT_EQ(ext[0], c.high) << std::hex << c.bits;
        EXPECT_EQ(ext[1], c.low) << std::hex << c.bits;
        FloatExtToFloat64(ext, reinterpret_cast<double*>(&back));
        // Comparing bits rather than doubles tells -0 from 0 and makes NaNs comparable.
        EXPECT_EQ(back, c.back) << std::hex << c.bits;
    }
}

TEST(FloatingPointSupport, RoundsExtendedValuesThatADoubleCannotHold)
{
    // A double keeps 52 fraction bits, the 48 of the high half and the top 4 of the low one, so
    // 0x0800000000000000 is exactly half of its last place. The fourth row would carry into
    // infinity if it were rounded up, but the largest double is expected.
    const struct { uint64_t ext[2]; double expected; } cases[] = {
        {{0x3FFF000000000000, 0x0800000000000000}, 1 + 0x1p-52},    // exactly a half is rounded up
        {{0x3FFF000000000000, 0x07FFFFFFFFFFFFFF}, 1},
        {{0x3FFFFFFFFFFFFFFF, 0xF800000000000000}, 2},              // the carry reaches the exponent
        {{0x43FEFFFFFFFFFFFF, 0xFFFFFFFFFFFFFFFF}, std::numeric_limits<double>::max()},
        {{0x47CF000000000000, 0}, gDInfinity},                      // 2^2000
        {{0xBBB3000000000000, 0}, -0.0},                            // -2^-1100
        {{0x3BCC000000000000, 0}, 5e-324},                          // half the smallest denormal
        {{0x0000000000000001, 0}, 0},
    };
    for (const auto& c : cases) {
        double x;
        FloatExtToFloat64(c.ext, &x);
        EXPECT_EQ(std::bit_cast<uint64_t>(x), std::bit_cast<uint64_t>(c.expected)) << c.expected;
    }
}

TEST(FloatingPointSupport, TurnsPolarIntoRectangular)
{
    // Both results replace their inputs: r becomes 2 * cos(30°), the root of 3, and theta becomes
    // 2 * sin(30°) = 1.
    double r = 2, theta = gDPi / 6;
    PolarToRectangular(&r, &theta);
    EXPECT_DOUBLE_EQ(r, std::sqrt(3.0));
    EXPECT_DOUBLE_EQ(theta, 1);
}

TEST(ConvertNum, RunsGiveTheSame)
{
    const double numbers[] = {0, -1, 2.5, 300, -70000, 5e9, 1e300};
    for (int32_t fromType = iB; fromType <= cX; fromType++)
        for (int32_t toType = iB; toType <= cX; toType++) {
            // There are 16 bytes for each of the seven elements, enough for a complex number of
            // two doubles. Both outputs start as zeros and are compared over their full size, so a
            // run that writes beyond its seven elements is noticed too.
            alignas(16) uint8_t from[7 * 16], run[7 * 16] = {}, single[7 * 16] = {};
            // The source elements are made from the doubles by ConvertNum itself, so they are
            // already rounded or pinned to fromType before the comparison begins.
            for (int32_t i = 0; i < 7; i++)
                ConvertNum(fD, &numbers[i], fromType, from + i * NumSize(fromType));
            ConvertNumRun(fromType, from, toType, run, 7);
            for (int32_t i = 0; i < 7; i++)
                ConvertNum(fromType, from + i * NumSize(fromType), toType, single + i * NumSize(toType));
            EXPECT_EQ(memcmp(run, single, sizeof run), 0) << fromType << " to " << toType;
        }
}
