#include "gencode/MathRoutines.h"
#include <algorithm>
#include <complex>
#include <limits>

namespace gencode::math {

int32_t isinf(double x) { return x == gDInfinity || -x == gDInfinity; }
int32_t isnan(double x) { return x != x; }

// x * log(y) / (y - 1) cancels what forming y rounded away.
double log1p(double x)
{
    const double y = x + 1;
    return y == 1 ? x : std::fabs(x) > 0.75 ? std::log(y) : x * std::log(y) / (y - 1);
}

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

double Remainder(double x, double y) { return x - std::floor(x / y) * y; }

// -- Complex numbers

static Complex operator+(Complex x, Complex y) { return {x.re + y.re, x.im + y.im}; }
static Complex operator-(Complex x, Complex y) { return {x.re - y.re, x.im - y.im}; }
static Complex Halved(Complex z) { return {z.re / 2, z.im / 2}; }
static Complex TimesI(Complex z) { return {-z.im, z.re}; }
static Complex TimesMinusI(Complex z) { return {z.im, -z.re}; }
static constexpr Complex kOne{1, 0};

static double SquareOfMagnitude(Complex z) { return std::fma(z.re, z.re, z.im * z.im); }

Complex Multiply(Complex x, Complex y)
{
    if (x.im == 0 && y.im == 0)
        return {x.re * y.re, 0};
    return {std::fma(x.re, y.re, -(x.im * y.im)), std::fma(x.re, y.im, x.im * y.re)};
}

Complex Divide(Complex x, Complex y)
{
    const double square = SquareOfMagnitude(y);
    return {(x.re * y.re + x.im * y.im) / square, (x.im * y.re - x.re * y.im) / square};
}

Complex ToPolar(Complex z)
{
    if (z.re == 0 && z.im == 0)
        return z;
    const double magnitude = z.re == 0 ? std::fabs(z.im) : z.im == 0 ? std::fabs(z.re) : std::sqrt(SquareOfMagnitude(z));
    return {magnitude, std::atan2(z.im, z.re)};
}

Complex FromPolar(Complex z)
{
    const double sine = std::sin(z.im), cosine = std::cos(z.im);
    if (isinf(z.re) && cosine == 0)
        return {0, sine < 0 ? -z.re : z.re};
    if (isinf(z.re) && sine == 0)
        return {cosine < 0 ? -z.re : z.re, 0};
    PolarToRectangular(&z.re, &z.im);
    return z;
}

static Complex Sqrt(Complex z)
{
    const Complex polar = ToPolar(z);
    return FromPolar({std::sqrt(polar.re), polar.im / 2});
}

static Complex Log(Complex z)
{
    const Complex polar = ToPolar(z);
    return {Logn(polar.re), polar.im};
}

// Far from zero the terms of the formulas below cancel each other, or overflow: the C library takes over there. Where a function
// jumps it gives the value of the same side.
static constexpr double kFar = 10, kOverflows = 300;
static bool IsFar(Complex z) { return std::fabs(z.re) > kFar || std::fabs(z.im) > kFar; }
static std::complex<double> BesideRealAxis(Complex z) { return {z.re, z.im == 0 ? std::copysign(0., -z.re) : z.im}; }
static Complex Own(const std::complex<double>& z) { return {z.real(), z.imag()}; }

Complex Recip(Complex z)
{
    const double square = SquareOfMagnitude(z);
    return {z.re / square, -z.im / square};
}

Complex Sin(Complex z) { return {std::sin(z.re) * std::cosh(z.im), std::cos(z.re) * std::sinh(z.im)}; }
Complex Cos(Complex z) { return {std::cos(z.re) * std::cosh(z.im), -std::sin(z.re) * std::sinh(z.im)}; }
Complex Sinh(Complex z) { return {std::sinh(z.re) * std::cos(z.im), std::cosh(z.re) * std::sin(z.im)}; }
Complex Cosh(Complex z) { return {std::cosh(z.re) * std::cos(z.im), std::sinh(z.re) * std::sin(z.im)}; }

Complex Tan(Complex z)
{
    if (std::fabs(z.im) > kOverflows)
        return Own(std::tan(std::complex(z.re, z.im)));
    const double below = std::cos(2 * z.re) + std::cosh(2 * z.im);
    return {std::sin(2 * z.re) / below, std::sinh(2 * z.im) / below};
}

Complex Tanh(Complex z)
{
    if (std::fabs(z.re) > kOverflows)
        return Own(std::tanh(std::complex(z.re, z.im)));
    const double below = std::cosh(2 * z.re) + std::cos(2 * z.im);
    return {std::sinh(2 * z.re) / below, std::sin(2 * z.im) / below};
}

Complex Cot(Complex z) { return Recip(Tan(z)); }

static Complex OneMinusSquare(Complex z) { return kOne - Multiply(z, z); }

Complex Asin(Complex z)
{
    return IsFar(z) ? Own(std::asin(BesideRealAxis(z))) : TimesMinusI(Log(TimesI(z) + Sqrt(OneMinusSquare(z))));
}
Complex Acos(Complex z)
{
    return IsFar(z) ? Own(std::acos(BesideRealAxis(z))) : TimesMinusI(Log(z + TimesI(Sqrt(OneMinusSquare(z)))));
}

Complex Atan(Complex z)
{
    const double re = z.re == 0 ? 0 : z.re;  // without the sign of a zero
    if (IsFar(z))
        return Own(std::atan(std::complex(re, z.im)));
    const Complex a = Log({1 - z.im, re}), b = Log({1 + z.im, -z.re});
    return {(a.im - b.im) / 2, (b.re - a.re) / 2};
}

Complex Asinh(Complex z) { return TimesI(Asin(TimesMinusI(z))); }

// Of the two values the one with a real part that is not negative.
Complex Acosh(Complex z)
{
    if (IsFar(z))
        return Own(std::acosh(std::complex(z.re, z.im == 0 ? 0 : z.im)));
    Complex w = Log(z + Sqrt(Multiply(z, z) - kOne));
    if (w.re < 0)
        w = {-w.re, -w.im};
    if (w.im <= -M_PI || (w.re < 2e-16 && w.im < 0))
        w.im = -w.im;
    return w;
}

Complex Atanh(Complex z) { return IsFar(z) ? Own(std::atanh(BesideRealAxis(z))) : Halved(Log(kOne + z) - Log(kOne - z)); }
Complex Sinc(Complex z) { return z.re == 0 && z.im == 0 ? kOne : Divide(Sin(z), z); }

// -- 64-bit integers

template <class T> static void StoreBoth(T* quotient, T* remainder, T q, T r)
{
    if (quotient)
        *quotient = q;
    if (remainder)
        *remainder = r;
}

int64_t RTQRemiQ(const int64_t* x, const int64_t* y, int64_t* quotient, int64_t* remainder)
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

uint64_t RTQRemuQ(const uint64_t* x, const uint64_t* y, uint64_t* quotient, uint64_t* remainder)
{
    const uint64_t dividend = *x, divisor = *y, q = divisor ? dividend / divisor : 0;
    StoreBoth(quotient, remainder, q, divisor ? dividend % divisor : dividend);
    return q;
}

}  // namespace gencode::math
