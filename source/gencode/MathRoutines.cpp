#include "gencode/MathRoutines.h"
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

double Remainder(double x, double y, double quotient, double small)
{
    if (std::fabs(quotient) < small && quotient != 0 && quotient == std::floor(quotient))
        return 0;
    const double rest = std::fmod(x, y);
    return rest == 0 ? 0 : (rest < 0) != (y < 0) ? rest + y : rest;
}

// -- Complex numbers

static Complex Of(const std::complex<double>& z) { return {z.real(), z.imag()}; }
static std::complex<double> ToLibrary(Complex z) { return {z.re, z.im}; }

// Where several roundings would add up, quotients are computed in twice the precision.
using Wide = std::complex<long double>;
static Wide Widen(Complex z) { return {z.re, z.im}; }
static Complex Of(const Wide& z) { return {double(z.real()), double(z.imag())}; }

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

// Scaled, so that the squares neither overflow nor vanish.
template <class T> static std::complex<T> Inverse(T re, T im)
{
    if (im == 0)
        return {1 / re, -im};
    if (std::isinf(re) || std::isinf(im))
        return {std::copysign(T(0), re), -std::copysign(T(0), im)};
    const int power = -std::ilogb(std::max(std::fabs(re), std::fabs(im)));
    const T a = std::scalbn(re, power), b = std::scalbn(im, power), square = a * a + b * b;
    return {std::scalbn(a / square, power), std::scalbn(-b / square, power)};
}

Complex Recip(Complex z) { return Of(Inverse(z.re, z.im)); }
Complex Sin(Complex z) { return Of(std::sin(ToLibrary(z))); }
Complex Cos(Complex z) { return Of(std::cos(ToLibrary(z))); }
Complex Tan(Complex z) { return Of(std::tan(Widen(z))); }
Complex Cot(Complex z)
{
    const Wide tangent = std::tan(Widen(z));
    return Of(Inverse(tangent.real(), tangent.imag()));
}
Complex Sinh(Complex z) { return Of(std::sinh(ToLibrary(z))); }
Complex Cosh(Complex z) { return Of(std::cosh(ToLibrary(z))); }
Complex Tanh(Complex z) { return Of(std::tanh(Widen(z))); }

// On the real axis the functions below jump where they have two values. The sign of a zero must not choose between them.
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

Complex Sinc(Complex z)
{
    if (std::hypot(z.re, z.im) > 0x1p-16)
        return Of(std::sin(Widen(z)) / Widen(z));
    const Complex square = Multiply(z, z);  // close to 0 the imaginary part is too small for a quotient
    return {1 - square.re / 6, 0 - square.im / 6 * (1 - square.re / 10)};
}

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
