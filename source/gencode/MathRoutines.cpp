#include "gencode/MathRoutines.h"
#include "gencode/ExactNumbers.h"
#include <algorithm>
#include <complex>
#include <limits>

namespace gencode::math {

int32_t isinf(double x) { return x == gDInfinity || -x == gDInfinity; }
int32_t isnan(double x) { return x != x; }

double log1p(double x) { return std::log1p(x); }

double rint(double x)
{
    if (isinf(x))
        return x;
    const double below = std::floor(x), rest = x - below;
    const bool up = rest > 0.5 || (rest == 0.5 && std::fmod(below, 2) != 0);
    return up ? below + 1 : below;
}

int32_t TruncateToInt32(double x)
{
    using Limits = std::numeric_limits<int32_t>;
    return isnan(x) ? Limits::min() : int32_t(std::clamp(x, double(Limits::min()), double(Limits::max())));
}

int32_t lrint(double x) { return TruncateToInt32(rint(x)); }

// -- Real numbers

double Logn(double x) { return x == 0 ? gDNegInfinity : x < 0 ? gDNaN : std::log(x); }

double Mantissa(double x, double* exponent)
{
    *exponent = isinf(x) ? gDInfinity : x;
    if (x == 0 || isinf(x) || isnan(x))
        return x;
    int power = 0;
    const double half = std::frexp(x, &power);
    *exponent = power - 1;
    return 2 * half;
}

double Logx(double base, double x)
{
    constexpr double kRounding = 1e-15;
    const double power = std::log(x) / std::log(base), whole = std::rint(power);
    const bool isClose = power != whole && std::fabs(power - whole) <= kRounding * std::fabs(whole);
    return isClose && std::pow(base, whole) == x ? whole : power;
}

static bool IsWhole(double x) { return x == std::floor(x); }

double Remainder(double x, double y, double quotient, double exactBelow)
{
    const bool areExact = IsWhole(x) && IsWhole(y);
    if (!areExact && std::fabs(quotient) < exactBelow && quotient != 0 && IsWhole(quotient))
        return 0;
    const double rest = std::fmod(x, y);
    return rest == 0 ? 0 : (rest < 0) != (y < 0) ? rest + y : rest;
}

// -- Complex numbers

static Complex Of(const std::complex<double>& z) { return {z.real(), z.imag()}; }
static std::complex<double> ToLibrary(Complex z) { return {z.re, z.im}; }

Complex Multiply(Complex x, Complex y)
{
    if (x.im == 0 && y.im == 0)
        return {x.re * y.re, 0};
    return {std::fma(x.re, y.re, -(x.im * y.im)), std::fma(x.re, y.im, x.im * y.re)};
}

Complex Divide(Complex x, Complex y) { return Of(ToLibrary(x) / ToLibrary(y)); }

Complex ToPolar(Complex z)
{
    if (z.re == 0 && z.im == 0)
        return z;
    return {std::hypot(z.re, z.im), std::atan2(z.im, z.re)};
}

Complex FromPolar(Complex polar)
{
    const double sine = std::sin(polar.im), cosine = std::cos(polar.im);
    if (isinf(polar.re) && cosine == 0)
        return {0, sine < 0 ? -polar.re : polar.re};
    if (isinf(polar.re) && sine == 0)
        return {cosine < 0 ? -polar.re : polar.re, 0};
    PolarToRectangular(&polar.re, &polar.im);
    return polar;
}

// Scales z so that its squares neither overflow nor become 0. The parts of a small z are scaled before the
// division as far as possible, since they may have no digits to lose.
Complex Recip(Complex z)
{
    if (z.im == 0)
        return {1 / z.re, -z.im};
    if (isinf(z.re) || isinf(z.im))
        return {std::copysign(0., z.re), -std::copysign(0., z.im)};
    const int power = -std::ilogb(std::max(std::fabs(z.re), std::fabs(z.im))), before = std::clamp(power, 0, 1000);
    const double a = std::scalbn(z.re, power), b = std::scalbn(z.im, power), square = a * a + b * b;
    const auto quotient = [=](double part) { return std::scalbn(std::scalbn(part, power + before) / square, power - before); };
    return {quotient(z.re), quotient(-z.im)};
}

Complex Sin(Complex z) { return Of(std::sin(ToLibrary(z))); }
Complex Cos(Complex z) { return Of(std::cos(ToLibrary(z))); }
Complex Sinh(Complex z) { return Of(std::sinh(ToLibrary(z))); }
Complex Cosh(Complex z) { return Of(std::cosh(ToLibrary(z))); }

// -- Tangents
// The library's tangent is wrong by up to six units in the last place, since its rounding errors add up.
// These functions keep track of the rounding errors.

namespace {

// The terms of a tangent that depend on the imaginary part y: sinh(y) cosh(y) and sinh(y)^2, both multiplied
// by the weight.
struct Hyperbolic {
    Exact product, square;
    double weight;
};

Hyperbolic HyperbolicOf(double y)
{
    if (y < 0.35) {
        const double w = y * y;
        const Exact sinh = Sum(y, y * w / 6 * (1 + w / 20 * (1 + w / 42 * (1 + w / 72 * (1 + w / 110 * (1 + w / 156))))));
        const Exact cosh = Sum(1, w / 2 * (1 + w / 12 * (1 + w / 30 * (1 + w / 56 * (1 + w / 90 * (1 + w / 132))))));
        return {Product(sinh, cosh), Product(sinh, sinh), 1};
    }
    const double power = std::exp(-2 * y);  // negative exponent, so that nothing overflows
    const Exact square = Product({power, 0}, {power, 0}), rest = Sum(1, -power);
    return {Sum({1, 0}, {-square.value, -square.rest}), Product(rest, rest), 4 * power};
}

// Returns (sin x cos x + i sinh y cosh y) / (main^2 + sinh(y)^2). If `main` is the cosine, that is the
// tangent; if it is the sine, it is the conjugate of the cotangent.
Complex TangentOf(double sine, double cosine, double main, double y)
{
    const Hyperbolic h = HyperbolicOf(std::fabs(y));
    const Exact weighted = Product({main, 0}, {h.weight, 0});
    const Exact divisor = Sum(Product(weighted, {main, 0}), h.square);
    const Exact product = Product(Product({sine, 0}, {cosine, 0}), {h.weight, 0});
    const double inverse = 1 / divisor.value;
    return {Quotient(product, divisor, inverse), std::copysign(Quotient(h.product, divisor, inverse), y)};
}

bool IsFinite(Complex z) { return std::isfinite(z.re) && std::isfinite(z.im); }

}  // namespace

Complex Tan(Complex z)
{
    if (!IsFinite(z))
        return Of(std::tan(ToLibrary(z)));
    const double cosine = std::cos(z.re);
    return TangentOf(std::sin(z.re), cosine, cosine, z.im);
}

Complex Cot(Complex z)
{
    constexpr double kTiny = 0x1p-27;  // for smaller z the cotangent is 1/z
    if (!IsFinite(z))
        return Recip(Tan(z));
    if (std::fabs(z.re) < kTiny && std::fabs(z.im) < kTiny)
        return Recip(z);
    const double sine = std::sin(z.re);
    const Complex conjugate = TangentOf(sine, std::cos(z.re), sine, z.im);
    return {conjugate.re, -conjugate.im};
}

Complex Tanh(Complex z)
{
    const Complex w = Tan({-z.im, z.re});
    return {w.im, -w.re};
}

// -- Inverse functions

// Chooses the side of the real axis where the inverse functions jump between two values, so that the sign of a zero
// doesn't choose between them.
static std::complex<double> BesideRealAxis(Complex z)
{
    const bool jumps = z.im == 0 && std::fabs(z.re) > 1;
    return {z.re, jumps ? std::copysign(0., -z.re) : z.im};
}

Complex Asin(Complex z) { return Of(std::asin(BesideRealAxis(z))); }
Complex Acos(Complex z) { return Of(std::acos(BesideRealAxis(z))); }
Complex Atan(Complex z) { return Of(std::atan(std::complex(z.re == 0 ? 0 : z.re, z.im))); }
Complex Asinh(Complex z)
{
    const Complex w = Asin({z.im, -z.re});
    return {-w.im, w.re};
}
Complex Acosh(Complex z) { return Of(std::acosh(std::complex(z.re, z.im == 0 ? 0 : z.im))); }
Complex Atanh(Complex z) { return Of(std::atanh(BesideRealAxis(z))); }

// -- 64-bit integers

template <class T> static void StoreBoth(T* quotient, T* remainder, T q, T r)
{
    if (quotient)
        *quotient = q;
    if (remainder)
        *remainder = r;
}

int64_t RTQRemiQ(const int64_t* x, const int64_t* y, OrNull<int64_t*> quotient, OrNull<int64_t*> remainder)
{
    const int64_t dividend = *x, divisor = *y;
    const bool overflows = dividend == std::numeric_limits<int64_t>::min() && divisor == -1;
    int64_t q = overflows ? dividend : divisor ? dividend / divisor : 0;
    int64_t r = overflows ? 0 : divisor ? dividend % divisor : dividend;
    if (divisor && r && (r < 0) != (divisor < 0)) {
        r += divisor;
        q--;
    }
    StoreBoth(quotient, remainder, q, r);
    return q;
}

uint64_t RTQRemuQ(const uint64_t* x, const uint64_t* y, OrNull<uint64_t*> quotient, OrNull<uint64_t*> remainder)
{
    const uint64_t dividend = *x, divisor = *y, q = divisor ? dividend / divisor : 0;
    StoreBoth(quotient, remainder, q, divisor ? dividend % divisor : dividend);
    return q;
}

}  // namespace gencode::math
