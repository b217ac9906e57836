// Compiled code finds the mathematical routines by number, so these tests do, too.
#include "gencode/MathRoutines.h"
#include "gencode/GencodeCallbacksRegistry.h"
#include "gencode/MathValues.h"
#include <array>
#include <complex>
#include <gtest/gtest.h>
#include <span>

namespace {

template <class F> F* Routine(int16_t category, int16_t number)
{
    // A static in a function template exists once per F, so registration runs again for each new
    // signature and must return 0 each time. The cast below is unchecked: F has to match the real
    // signature of the routine.
    static const int32_t registered = RegisterAllGencodeCallbacks();
    EXPECT_EQ(registered, 0);
    const RTIdx index = MakeRTIdx(category, number);
    void* routine = nullptr;
    EXPECT_EQ(ResolveRTIndex(&index, &routine), 0);
    return reinterpret_cast<F*>(routine);
}

// Routines of category 5 take pointers to operands and results. Those of category 48 take values,
// except 46 and 49, which change two numbers in place.
constexpr int16_t kMath = 5, kByValue = 48;

void ExpectSame(double result, double expected, const std::string& what)
{
    // Infinities need the exact comparison, because the difference of two equal infinities is NaN
    // and would fail the tolerance.
    const bool same = std::isnan(expected)   ? std::isnan(result)
                      : std::isinf(expected) ? result == expected
                                             : std::fabs(result - expected) <= std::fabs(expected) * 1e-12;
    EXPECT_TRUE(same) << what << ": " << result;
    // 0.0 == -0.0 holds, so the sign of an expected zero is checked separately: 15 of -0.5 must
    // give 0 and not -0.
    EXPECT_TRUE(expected != 0 || std::signbit(result) == std::signbit(expected)) << what;
}

using Unary = void(const double*, double*);
using Binary = void(const double*, const double*, double*);

}  // namespace

TEST(MathRoutines, RealNumbers)
{
    // Number 15 rounds halves to even, so 0.5 gives 0 and 1.5 gives 2. 0.49999999999999994 is
    // there because adding 0.5 and rounding down would give 1. For 33, computing 1 + 1e-20 first
    // would lose the operand altogether.
    static constexpr struct {
        int16_t number;  // number of the routine for doubles
        double x, result;
    } cases[] = {
        {12, -2.5, 2.5}, {15, 0.5, 0}, {15, 1.5, 2}, {15, -2.5, -2}, {15, -0.5, 0}, {15, -0.0, 0}, {15, 0.49999999999999994, 0}, {15, -gDInfinity, -gDInfinity},
        {15, gDNaN, gDNaN}, {21, 9, 3}, {24, 0, -gDInfinity}, {24, -1, gDNaN}, {30, 8, 3}, {33, 1e-20, 1e-20}, {33, 1, 0.69314718055994531},
        {42, 3, 1000}, {45, 10, 1024}, {48, 4, 0.25}, {63, -0.0, 0}, {63, gDNaN, gDNaN}, {63, -1e-300, -1}, {75, 0, 1}, {102, -1, -0.88137358701954302},
        {105, 2, 1.3169578969248166}, {108, 0.5, 0.54930614433405489}, {111, 0, 1},
    };
    for (const auto& c : cases) {
        double result = c.x;
        // Operand and result share one variable, so a routine must read its operand before it
        // writes the result.
        Routine<Unary>(kMath, c.number)(&result, &result);
        ExpectSame(result, c.result, std::to_string(c.number) + " of " + std::to_string(c.x));
    }
}

TEST(MathRoutines, PairsOfRealNumbers)
{
    // Number 120 gives the remainder the sign of x, 123 that of y: -7 and 2 give -1 and 1. 216
    // cuts y to an integer and scales x by that power of two, so 3 and 2.9 give 3 * 4 = 12. With
    // 1e-200 and 1024 the power alone would overflow although the product is finite.
    static constexpr struct {
        int16_t number;
        double x, y, result;
    } cases[] = {
        {120, -7, 2, -1}, {123, -7, 2, 1}, {123, 1, 0.1, 0}, {195, 1, 2, 3}, {204, 1, 0, gDInfinity}, {207, 2, 8, 3}, {210, 2, -1, 0.5}, {213, 1, -1, -0.78539816339744831},
        {216, 3, 2.9, 12}, {216, 3, gDNaN, 0}, {216, 0, 1024, 0}, {216, 1e-200, 1024, 0x1p1023 * 2e-200}, {216, 1e300, -1100, 0x1p-1000 * 1e300 * 0x1p-100},
        {123, 1e17, 3, 1}, {123, -1e17, 3, 2}, {123, 2e16, 3, 2}, {123, 1e300, 1e-10, 5.476641984772742e-11}, {123, 5, gDInfinity, 5},
        {123, -5, gDInfinity, gDInfinity}, {123, 1.7, 0.1, 0}, {123, 0.35, 0.1, 0.05}, {123, 5, 0, gDNaN}, {123, 0, -3, 0}, {123, 3.8e9, 0.001, 0},
        {123, 0x1p53 - 1, 2, 1},
        {207, 10, 1000, 3}, {207, 0.1, 1e15, -15}, {207, 2, 3, 1.5849625007211563}, {207, 10, 0, -gDInfinity},
    };
    for (const auto& c : cases) {
        double result = 0;
        Routine<Binary>(kMath, c.number)(&c.x, &c.y, &result);
        ExpectSame(result, c.result, std::to_string(c.number));
    }
    float third = 0, rest = 1;
    const float one = 1, three = 3;
    Routine<void(const float*, const float*, float*)>(kMath, 203)(&one, &three, &third);
    EXPECT_EQ(third, 1.0f / 3.0f);
    // 0.1f is slightly more than a tenth, so the exact remainder of 1 would be nearly 0.1. The
    // routine must treat the quotient as the whole number 10 and return 0.
    const float tenth = 0.1f;
    Routine<void(const float*, const float*, float*)>(kMath, 122)(&one, &tenth, &rest);
    EXPECT_EQ(rest, 0);
}

TEST(MathRoutines, SeveralResults)
{
    static constexpr struct {
        double x, mantissa, exponent;
    } cases[] = {{8, 1, 3}, {0.75, 1.5, -1}, {-gDInfinity, -gDInfinity, gDInfinity}, {-0.0, -0.0, 0}, {gDNaN, gDNaN, gDNaN}};
    for (const auto& c : cases) {
        double mantissa = 5, exponent = 5;
        Routine<void(const double*, double*, double*)>(kMath, 114)(&c.x, &mantissa, &exponent);
        ExpectSame(mantissa, c.mantissa, "mantissa");
        // For -0.0 only the mantissa and its sign are checked. NaN differs from 0, so its exponent
        // is checked as well.
        if (c.x != 0)
            ExpectSame(exponent, c.exponent, "exponent");
    }
    double max = 0, min = 0;
    const double one = 1, none = gDNaN;
    // One NaN must spoil both results, whereas a plain comparison would pick one of the operands.
    Routine<void(const double*, const double*, double*, double*)>(kMath, 245)(&one, &none, &max, &min);
    EXPECT_TRUE(std::isnan(max) && std::isnan(min));
    EXPECT_EQ(Routine<int32_t(const double*)>(kMath, 180)(&none), 1);  // returns 1, not 0
    EXPECT_EQ(Routine<int32_t(const double*, const double*)>(kMath, 227)(&none, &none), 0);
}

TEST(MathRoutines, IntegersDivideDownwards)
{
    static constexpr int64_t kLeast = INT64_MIN;
    // Quotients round down and the remainder has the sign of the divisor: -7 = -4 * 2 + 1 and 7 =
    // -4 * -2 - 1. The negation of INT64_MIN doesn't fit, so that quotient must wrap to INT64_MIN
    // itself; plain C++ division is undefined there.
    static constexpr int64_t cases[][4] = {{-7, 2, -4, 1}, {7, -2, -4, -1}, {5, 0, 0, 5}, {kLeast, -1, kLeast, 0}, {-8, 2, -4, 0}};
    for (const auto& [x, y, quotient, remainder] : cases) {
        int64_t q = 9, r = 9;
        EXPECT_EQ(Routine<int64_t(const int64_t*, const int64_t*, int64_t*, int64_t*)>(kMath, 218)(&x, &y, &q, &r), quotient);
        EXPECT_EQ(q, quotient);
        EXPECT_EQ(r, remainder);
    }
}

static bool IsClose(double result, double expected)
{
    constexpr double kUnits = 4;  // in units of the last place
    // The unit is the gap to the next larger double, 2^-52 for an expected 1. For an infinite
    // expected value it is NaN, so only the equality in the next line can accept infinities.
    const double unit = std::nextafter(std::fabs(expected), gDInfinity) - std::fabs(expected);
    return result == expected || std::fabs(result - expected) <= kUnits * unit;
}

TEST(MathRoutines, AreRightOverTheWholeRange)
{
    for (const RealValue& c : kRealValues) {
        double result = 0;
        Routine<Unary>(kMath, c.number)(&c.x, &result);
        EXPECT_PRED2(IsClose, result, c.result) << c.number << " of " << c.x;
    }
    for (const ComplexValue& c : kComplexValues) {
        // A complex number is passed as two adjacent doubles, real part first. Checking the parts
        // separately keeps an error in a small part from hiding behind a large one.
        const std::array<double, 2> z = {c.re, c.im};
        std::array<double, 2> result = {};
        Routine<Unary>(kMath, c.number)(z.data(), result.data());
        EXPECT_PRED2(IsClose, result[0], c.resultRe) << c.number << " of " << c.re << ", " << c.im;
        EXPECT_PRED2(IsClose, result[1], c.resultIm) << c.number << " of " << c.re << ", " << c.im;
    }
}

TEST(MathRoutines, KnowInfinitiesAndWhatIsNoNumber)
{
    static constexpr struct {
        int16_t number;
        double x, result;
    } cases[] = {
        {102, gDInfinity, gDInfinity}, {102, -gDInfinity, -gDInfinity}, {105, -1e10, gDNaN}, {105, 0.5, gDNaN}, {105, gDInfinity, gDInfinity},
        {108, 1, gDInfinity}, {108, -1, -gDInfinity}, {108, 2, gDNaN}, {39, -gDInfinity, -1}, {33, -1, -gDInfinity}, {33, -2, gDNaN},
        {27, 0, -gDInfinity}, {30, -1, gDNaN}, {48, 0, gDInfinity}, {81, 0, gDInfinity}, {90, gDInfinity, gDHalfPi}, {99, -gDInfinity, -1},
    };
    for (const auto& c : cases) {
        double result = 5;
        Routine<Unary>(kMath, c.number)(&c.x, &result);
        ExpectSame(result, c.result, std::to_string(c.number) + " of " + std::to_string(c.x));
    }
    const std::array<double, 2> infinite = {3, -gDInfinity};
    std::array<double, 2> result = {5, 5};
    Routine<Unary>(kMath, 126)(infinite.data(), result.data());
    EXPECT_EQ(result, (std::array<double, 2>{0, 0}));
}

// The functions of the standard library, by the numbers of the routines.
using Z = std::complex<double>;
// The order matters: ComplexNumbersFarFromZero skips the first four entries, whose results
// overflow for operands such as 711 or 1e10. New functions that grow like these belong before
// std::tan, with the count there adjusted.
static const std::pair<int16_t, Z (*)(const Z&)> kOfComplex[] = {
    {129, std::sin}, {132, std::cos}, {150, std::sinh}, {153, std::cosh}, {135, std::tan}, {141, std::asin}, {144, std::acos},
    {147, std::atan}, {156, std::tanh}, {159, std::asinh}, {162, std::acosh}, {165, std::atanh},
};
static Z Call(int16_t number, const Z& z)
{
    Z result;
    Routine<void(const Z*, Z*)>(kMath, number)(&z, &result);
    return result;
}

TEST(MathRoutines, ComplexNumbers)
{
    for (const auto& [number, expected] : kOfComplex)
        for (const Z z : {Z(0.3, 0.4), Z(-0.3, 0.4), Z(0.3, -0.4), Z(-0.3, -0.4), Z(0.25, 2)})
            EXPECT_LT(std::abs(Call(number, z) - expected(z)), 1e-12) << number << " of " << z;
    const Z zero, tiny(2, 1e-300), three(3, 0);
    Z result;
    Routine<void(const Z*, Z*)>(kMath, 168)(&zero, &result);
    EXPECT_EQ(result, Z(1));
    // The comparison is exact, as any absolute tolerance would miss the loss of the tiny imaginary
    // part, 3 * 1e-300.
    Routine<void(const Z*, const Z*, Z*)>(kMath, 224)(&tiny, &three, &result);
    EXPECT_EQ(result, Z(6, 3e-300));
}

// Textbook formulas lose all digits for such numbers. Along a branch cut, large and small numbers must give results on the same side.
TEST(MathRoutines, ComplexNumbersFarFromZero)
{
    for (const auto& [number, expected] : std::span(kOfComplex).subspan(4)) {
        // e^711 exceeds the largest double, yet tanh of 711 + i is practically 1, so a quotient of
        // exponentials would fail here.
        for (const Z z : {Z(-1e16, 1), Z(1e10, 1e10), Z(711, 1), Z(1, -711)}) {
            const Z result = Call(number, z), wanted = expected(z);
            // The limits are relative to each part, and LE rather than LT lets an exact zero pass
            // when the wanted part is zero.
            EXPECT_LE(std::abs(result.real() - wanted.real()), 1e-9 * std::abs(wanted.real())) << number << " of " << z;
            EXPECT_LE(std::abs(result.imag() - wanted.imag()), 1e-9 * std::abs(wanted.imag())) << number << " of " << z;
        }
        // These points lie on the axes, where the branch cuts run. Two operands this close give
        // nearly equal results unless they land on different sides; for acosh near -10 that would
        // be a jump of about 2 pi.
        for (const Z z : {Z(10, 0), Z(-10, 0), Z(0, 10), Z(0, -10)})
            EXPECT_LT(std::abs(Call(number, z * 0.999999) - Call(number, z * 1.000001)), 1e-3) << number << " of " << z;
    }
}

TEST(MathRoutines, ByValue)
{
    EXPECT_EQ(Routine<double(double)>(kByValue, 60)(0), -gDInfinity);
    EXPECT_EQ(Routine<double(double, double)>(kByValue, 52)(2, 8), 3);
    EXPECT_EQ(Routine<double(double)>(kByValue, 55)(8), 3);
    EXPECT_EQ(Routine<double(double)>(kByValue, 58)(1000), 3);
    // Values too large for int32_t are clipped to INT32_MAX, while NaN becomes INT32_MIN.
    EXPECT_EQ(Routine<int32_t(double)>(kByValue, 42)(3e9), INT32_MAX);
    EXPECT_EQ(Routine<int32_t(double)>(kByValue, 42)(gDNaN), INT32_MIN);
    EXPECT_EQ(Routine<int32_t(double)>(kByValue, 42)(-2.5), -2);
    EXPECT_EQ(Routine<float(uint64_t)>(kByValue, 84)(UINT64_MAX), 0x1p64f);
    // Number 46 replaces both numbers and 49 has to turn them back; the result is the distance
    // from the start.
    const auto roundTrip = [](double re, double im) {
        std::array<double, 2> z = {re, im};
        Routine<void(double*, double*)>(kByValue, 46)(&z[0], &z[1]);
        Routine<int32_t(double*, double*)>(kByValue, 49)(&z[0], &z[1]);
        return std::hypot(z[0] - re, z[1] - im);
    };
    EXPECT_LT(roundTrip(-3, 4), 1e-14);
    EXPECT_LT(roundTrip(-3, 0), 1e-14);
    EXPECT_EQ(roundTrip(0, 0), 0);
    // The squares of 3e200 overflow and those of 3e-200 vanish, so the length can't come from a
    // plain sum of squares. Both limits allow a relative error of about 2e-14.
    EXPECT_LT(roundTrip(3e200, -4e200), 1e187);
    EXPECT_LT(roundTrip(3e-200, -4e-200), 1e-213);
}
