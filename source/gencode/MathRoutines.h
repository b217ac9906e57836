// The mathematics of compiled code. Routines for real and complex numbers take pointers to their operands,
// followed by pointers to the results. A result may be the same variable as an operand. If there are several
// results, each may be null. Singles are computed as doubles and rounded once; for the four basic operations
// this gives the same result.
#pragma once
#include "core/FloatingPointSupport.h"
#include <cmath>
#include <limits>
#include <utility>

namespace gencode::math {

// These functions ignore the processor's rounding mode. Halves are rounded to the even number.
int32_t isinf(double x);
int32_t isnan(double x);
double log1p(double x);
double rint(double x);
int32_t lrint(double x);  // saturates; returns INT32_MIN for NaN
int32_t TruncateToInt32(double x);  // saturates; returns INT32_MIN for NaN

struct Complex {
    double re, im;
};
template <class T> struct ComplexOf {
    T re, im;
    operator Complex() const { return {re, im}; }
    ComplexOf& operator=(Complex z) { return re = T(z.re), im = T(z.im), *this; }
};
Complex Multiply(Complex x, Complex y);
Complex Divide(Complex x, Complex y);
Complex ToPolar(Complex z);    // returns magnitude and angle
// If the magnitude is infinite and the angle lies on an axis, the other part of the result is 0.
Complex FromPolar(Complex polar);

double Logn(double x);
double Mantissa(double x, double* exponent);  // returns a value from 1 up to, but not including, 2
double Logx(double base, double x);           // returns a whole number if x is a whole power of base
// Returns the remainder of x / y, with the sign of y. Fractions such as 0.1 are inexact, so the remainder is
// 0 if x or y has a fraction and the rounded quotient is whole: 1 by 0.1 gives 0.
// quotient is x / y, rounded. Quotients from exactBelow on are always whole, so the rule doesn't apply to
// them.
double Remainder(double x, double y, double quotient, double exactBelow);

// Formulas in double precision. The functions that store the results round them to the result's type.
inline double Abs(double x) { return std::fabs(x); }
inline double Round(double x) { return rint(x) + 0.0; }  // never -0
inline double Neg(double x) { return -x; }
inline double Sqrt(double x) { return std::sqrt(x); }
inline double Log10(double x) { return std::log10(x); }
inline double Log2(double x) { return std::log2(x); }
inline double Lognp1(double x) { return log1p(x); }
inline double Exp(double x) { return std::exp(x); }
inline double Expm1(double x) { return std::expm1(x); }
inline double Pow10(double x) { return std::pow(10.0, x); }
inline double Pow2(double x) { return std::pow(2.0, x); }
inline double Recip(double x) { return 1 / x; }
inline double Ceil(double x) { return std::ceil(x); }
inline double Floor(double x) { return std::floor(x); }
inline double Inc(double x) { return x + 1; }
inline double Dec(double x) { return x - 1; }
inline double Sign(double x) { return x != x ? x : (x > 0) - (x < 0); }
inline double Sin(double x) { return std::sin(x); }
inline double Cos(double x) { return std::cos(x); }
inline double Tan(double x) { return std::tan(x); }
inline double Sec(double x) { return 1 / std::cos(x); }
inline double Csc(double x) { return 1 / std::sin(x); }
inline double Cot(double x) { return 1 / std::tan(x); }
inline double Asin(double x) { return std::asin(x); }
inline double Acos(double x) { return std::acos(x); }
inline double Atan(double x) { return std::atan(x); }
inline double Sinh(double x) { return std::sinh(x); }
inline double Cosh(double x) { return std::cosh(x); }
inline double Tanh(double x) { return std::tanh(x); }
inline double Asinh(double x) { return std::asinh(x); }
inline double Acosh(double x) { return std::acosh(x); }
inline double Atanh(double x) { return std::atanh(x); }
inline double Sinc(double x) { return x == 0 ? 1 : std::sin(x) / x; }
inline double Add(double x, double y) { return x + y; }
inline double Sub(double x, double y) { return x - y; }
inline double Mul(double x, double y) { return x * y; }
inline double Div(double x, double y) { return x / y; }
inline double Powx(double x, double y) { return std::pow(x, y); }
inline double Atan2(double x, double y) { return std::atan2(y, x); }
inline double iScale(double x, double y) { return std::ldexp(x, TruncateToInt32(y)); }
inline double Mod(double x, double y) { return std::fmod(x, y); }

template <double (*kFormula)(double), class T> void RTfOf(const T* x, T* result) { *result = T(kFormula(*x)); }
template <double (*kFormula)(double, double), class T> void RTfOf2(const T* x, const T* y, OrNull<T*> result)
{
    if (result)
        *result = T(kFormula(*x, *y));
}
// Functions that take and return values. The result is rounded to type T.
template <double (*kFormula)(double), class T> double FOf(double x) { return T(kFormula(x)); }
template <double (*kFormula)(double, double), class T> double FOf2(double x, double y) { return T(kFormula(x, y)); }

#define RT_TEST(Name, condition)                                                                              \
    template <class T> int32_t RTf##Name##0(const T* x) { const T y = 0; return *x condition y; }             \
    template <class T> int32_t RTf##Name(const T* x, const T* y) { return *x condition *y; }
RT_TEST(EQ, ==)
RT_TEST(NE, !=)
RT_TEST(GE, >=)
RT_TEST(LE, <=)
RT_TEST(GT, >)
RT_TEST(LT, <)
#undef RT_TEST
template <class T> int32_t RTfIsNan(const T* x) { return *x != *x; }

template <class T> void Store(OrNull<T*> result, double value)
{
    if (result)
        *result = T(value);
}

template <class T> void RTfGetMantExp(const T* x, OrNull<T*> mantissa, OrNull<T*> exponent)
{
    double power = 0;
    const double value = Mantissa(*x, &power);
    Store(mantissa, value);
    Store(exponent, power);
}

template <class T> void RTfRem(const T* x, const T* y, OrNull<T*> result)
{
    constexpr T kSmall = T(1ull << std::numeric_limits<T>::digits);  // from this value on, every T is a whole number
    Store(result, Remainder(*x, *y, T(*x / *y), kSmall));
}

template <class T> void RTfSinCos(const T* operand, OrNull<T*> sine, OrNull<T*> cosine)
{
    const double x = *operand;
    Store(sine, std::sin(x));
    Store(cosine, std::cos(x));
}

template <class T> void RTfMaxMin(const T* first, const T* second, OrNull<T*> max, OrNull<T*> min)
{
    const double x = *first, y = *second;
    Store(max, x >= y ? x : y > x ? y : gDNaN);
    Store(min, x <= y ? x : y < x ? y : gDNaN);
}

Complex Recip(Complex z);
Complex Sin(Complex z);
Complex Cos(Complex z);
Complex Tan(Complex z);
Complex Cot(Complex z);
Complex Asin(Complex z);
Complex Acos(Complex z);
Complex Atan(Complex z);
Complex Sinh(Complex z);
Complex Cosh(Complex z);
Complex Tanh(Complex z);
Complex Asinh(Complex z);
Complex Acosh(Complex z);
Complex Atanh(Complex z);
Complex Sinc(Complex z);

template <Complex (*kFormula)(Complex), class T> void RTcOf(const ComplexOf<T>* z, ComplexOf<T>* result) { *result = kFormula(*z); }
template <class T> void RTcAdd(const ComplexOf<T>* x, const ComplexOf<T>* y, ComplexOf<T>* result)
{
    *result = Complex{double(x->re) + y->re, double(x->im) + y->im};
}
template <class T> void RTcMul(const ComplexOf<T>* x, const ComplexOf<T>* y, ComplexOf<T>* result) { *result = Multiply(*x, *y); }
template <class T> void RTcSinCos(const ComplexOf<T>* operand, OrNull<ComplexOf<T>*> sine, OrNull<ComplexOf<T>*> cosine)
{
    const Complex z = *operand;
    if (sine)
        *sine = Sin(z);
    if (cosine)
        *cosine = Cos(z);
}

// Divide with the quotient rounded down. Division by 0 gives the quotient 0 and the remainder x.
int64_t RTQRemiQ(const int64_t* x, const int64_t* y, OrNull<int64_t*> quotient, OrNull<int64_t*> remainder);
uint64_t RTQRemuQ(const uint64_t* x, const uint64_t* y, OrNull<uint64_t*> quotient, OrNull<uint64_t*> remainder);

// Convert between rectangular and polar form in place.
template <class T> void FComplexRToP(T* reInOut, T* imInOut)
{
    const Complex polar = ToPolar({*reInOut, *imInOut});
    *reInOut = T(polar.re);
    *imInOut = T(polar.im);
}
template <class T> int32_t FComplexPToR(T* magnitudeInOut, T* angleInOut)  // returns non-zero if the magnitude was infinite
{
    const Complex polar{*magnitudeInOut, *angleInOut}, z = FromPolar(polar);
    *magnitudeInOut = T(z.re);
    *angleInOut = T(z.im);
    return isinf(polar.re);
}

}  // namespace gencode::math
