// Computes sin(z) / z for complex numbers. In many places, above all close to 0, the parts of that quotient
// cancel each other, so it is computed with twice the precision: from tables where they suffice, otherwise by
// the library, which takes ten times as long.
#include "gencode/ExactNumbers.h"
#include "gencode/MathRoutines.h"
#include <array>
#include <bit>
#include <complex>

namespace gencode::math {

namespace {

// Returns the sum of (±) x^k / k! for the tables, over all k or only over odd ones.
constexpr Exact SeriesOf(Exact x, Exact first, int32_t from, int32_t step, double sign)
{
    Exact sum = first, term = first;
    for (int32_t k = from; k < 40; k += step) {
        for (int32_t i = 0; i < step; i++)
            term = Product(Product(term, x), Inverse({double(k + i), 0}));
        term = Product(term, {sign, 0});
        sum = Sum(sum, term);
        sum = Sum(sum.value, sum.rest);
    }
    return sum;
}

// The distance between two places of a table, in three parts for precision.
struct Step {
    double size, rest, restOfRest;
    constexpr Exact Times(int32_t n) const { return Product({size, rest}, {double(n), 0}); }
};
constexpr int32_t kPlaces = 32;  // table places for a quarter turn, and also for the range from 1 to 2
constexpr Step kAngle = {0x1.921fb54442d18p+1 / 64, 0x1.1a62633145c07p-53 / 64, -0x1.f1976b7ed8fbcp-109 / 64};
constexpr Step kPower = {0x1.62e42fefa39efp-1 / 32, 0x1.abc9e3b39803fp-56 / 32, 0x1.7b57a079a1934p-111 / 32};

constexpr auto kSines = [] {
    std::array<Exact, kPlaces + 1> sines{};
    for (int32_t i = 1; i <= kPlaces; i++)
        sines[i] = SeriesOf(kAngle.Times(i), kAngle.Times(i), 2, 2, -1);
    return sines;
}();
constexpr auto kPowers = [] {
    std::array<Exact, kPlaces> powers{};
    for (int32_t i = 0; i < kPlaces; i++)
        powers[i] = SeriesOf(kPower.Times(i), {1, 0}, 1, 1, 1);
    return powers;
}();

// The table place closest to x, and the distance of x from it.
struct Place {
    Place(double x, Step step, double steps) : number(int32_t(std::rint(x * steps)))
    {
        const double n = number, near = std::fma(-n, step.size, x), moved = n * step.rest;
        distance = Sum({near, 0}, {-moved, -(std::fma(n, step.rest, -moved) + n * step.restOfRest)});
    }
    int32_t InTable() const { return number & (kPlaces - 1); }
    int32_t Turns() const { return (number - InTable()) / kPlaces; }  // quarter turns, or octaves

    int32_t number;
    Exact distance;
};

struct Pair {
    Exact odd, even;  // sine and cosine, circular or hyperbolic
};

Pair SineAndCosine(double x)
{
    const Place place(x, kAngle, 0x1.45f306dc9c883p+4);
    const double d = place.distance.value, w = d * d;
    const Exact sine = Sum(d, d * w * (-1. / 6 + w * (1. / 120 - w * (1. / 5040 - w / 362880))) + place.distance.rest);
    const Exact lessThanOne = {w * (-0.5 + w * (1. / 24 - w * (1. / 720 - w / 40320))), 0};  // cosine minus 1
    const Exact &s = kSines[place.InTable()], &c = kSines[kPlaces - place.InTable()];
    const Exact odd = Sum(s, Sum(Product(c, sine), Product(s, lessThanOne)));
    const Exact even = Sum(c, Sum(Negative(Product(s, sine)), Product(c, lessThanOne)));
    switch (place.Turns() & 3) {
    case 0: return {odd, even};
    case 1: return {even, Negative(odd)};
    case 2: return {Negative(odd), Negative(even)};
    default: return {Negative(even), odd};
    }
}

Exact Exponential(double x)
{
    const Place place(x, kPower, 0x1.71547652b82fep+5);
    const double d = place.distance.value;
    const double rest = d * d * (0.5 + d * (1. / 6 + d * (1. / 24 + d * (1. / 120 + d * (1. / 720 + d / 5040)))));
    const Exact power = kPowers[place.InTable()];
    const Exact result = Sum(power, Product(power, Sum(d, rest + place.distance.rest)));
    const auto factor = std::bit_cast<double>(uint64_t(1023 + place.Turns()) << 52);
    return {result.value * factor, result.rest * factor};
}

Pair HyperbolicSineAndCosine(double x)
{
    const double w = x * x;
    if (w < 0x1p-8)
        return {Sum(x, x * w * (1. / 6 + w * (1. / 120 + w * (1. / 5040 + w / 362880)))),
                Sum(1, w * (0.5 + w * (1. / 24 + w * (1. / 720 + w / 40320))))};
    const Exact power = Exponential(x), inverse = Inverse(power), odd = Sum(power, Negative(inverse)), even = Sum(power, inverse);
    return {{odd.value / 2, odd.rest / 2}, {even.value / 2, even.rest / 2}};
}

// Returns the sum of (-1)^k z^2k / (2k+1)! for z close to 0. Its imaginary part has the factor xy, which is
// multiplied separately.
Complex SeriesOfSquare(double x, double y)
{
    constexpr Exact kSixth = Inverse({-6, 0});
    const double square = (x - y) * (x + y), length = x * x + y * y, lengthOfSquare = length * length;
    double sum = 0, last = 0;
    for (const double factor : {1. / 6227020800, -1. / 39916800, 1. / 362880, -1. / 5040, 1. / 120})
        last = std::exchange(sum, factor + (2 * square * sum - lengthOfSquare * last));
    const Exact slope = Sum(kSixth.value, kSixth.rest + (2 * square * sum - lengthOfSquare * last));
    const Exact imaginary = Product(Product({2 * x, 0}, {y, 0}), slope);
    return {1 + (square * slope.value - lengthOfSquare * sum), imaginary.value + imaginary.rest};
}

Complex SincByLibrary(Complex z)
{
    const std::complex<long double> wide(z.re, z.im), sinc = std::sin(wide) / wide;
    return {double(sinc.real()), double(sinc.imag())};
}

// Returns whether the sum has kept enough digits.
bool IsPrecise(Exact sum, Exact part) { return std::fabs(sum.value) >= 0x1p-8 * std::fabs(part.value); }

Complex SincByQuotient(Complex z)
{
    constexpr double kFarthest = 0x1p18, kHighest = 600;  // up to these limits the places are precise, and the results fit in a double
    const Exact x = {z.re, 0}, y = {z.im, 0}, length = Sum(Product(x, x), Product(y, y));
    if (length.value < 0x1p-4)
        return SeriesOfSquare(z.re, z.im);
    if (!(std::fabs(z.re) < kFarthest && std::fabs(z.im) < kHighest))
        return SincByLibrary(z);
    const Pair circular = SineAndCosine(z.re), hyperbolic = HyperbolicSineAndCosine(z.im);
    const Exact sine = Product(circular.odd, hyperbolic.even), cosine = Product(circular.even, hyperbolic.odd);
    const Exact part = Product(x, sine), real = Sum(part, Product(y, cosine));
    const Exact otherPart = Product(x, cosine), imaginary = Sum(otherPart, Negative(Product(y, sine)));
    if (!IsPrecise(real, part) || !IsPrecise(imaginary, otherPart))
        return SincByLibrary(z);
    const double inverse = 1 / length.value;
    return {Quotient(real, length, inverse), Quotient(imaginary, length, inverse)};
}

}  // namespace

// If one part of z is tiny, the imaginary part of the result is proportional to it. So it is computed with a
// larger part and scaled: twice the precision needs numbers that are not so tiny.
Complex Sinc(Complex z)
{
    double& smaller = std::fabs(z.re) < std::fabs(z.im) ? z.re : z.im;
    const bool isTiny = std::fabs(smaller) < 0x1p-600;
    smaller *= isTiny ? 0x1p500 : 1;
    const Complex sinc = SincByQuotient(z);
    return {sinc.re, sinc.im * (isTiny ? 0x1p-500 : 1)};
}

}  // namespace gencode::math
