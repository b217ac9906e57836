// The mathematics of compiled code. Real and complex routines take pointers to their operands, then to the result,
// which may be an operand; where there are several results, each may be null. Singles are computed as doubles and
// rounded once, which for the four operations is the same.
#pragma once
#include "core/FloatingPointSupport.h"
#include <cmath>
#include <utility>

namespace gencode::math {

// These don't ask the processor how to round. Halves go to the even number.
int32_t isinf(double x);
int32_t isnan(double x);
double log1p(double x);
double rint(double x);
int32_t lrint(double x);  // saturates; INT32_MIN for what is not a number
int32_t TruncateToInt32(double x);  // the same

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
Complex ToPolar(Complex z);    // magnitude and angle
Complex FromPolar(Complex z);  // an infinite magnitude stays finite in the direction that has no part of it

double Logn(double x);
double Mantissa(double x, double* exponent);  // from 1 up to 2
double Remainder(double x, double y);         // with the sign of y

#define RT_REAL(Name, value)                                     \
    template <class T> void RTf##Name(const T* operand, T* result) \
    {                                                            \
        const double x = *operand;                               \
        *result = T(value);                                      \
    }
RT_REAL(Abs, std::fabs(x))
RT_REAL(Round, rint(x) + 0.0)  // never -0
RT_REAL(Neg, -x)
RT_REAL(Sqrt, std::sqrt(x))
RT_REAL(Logn, Logn(x))
RT_REAL(Log10, std::log10(x))
RT_REAL(Log2, std::log(x) / std::log(2.0))
RT_REAL(Lognp1, log1p(x))
RT_REAL(Exp, std::exp(x))
RT_REAL(Expm1, std::exp(x) - 1)
RT_REAL(Pow10, std::pow(10.0, x))
RT_REAL(Pow2, std::pow(2.0, x))
RT_REAL(Recip, 1 / x)
RT_REAL(Ceil, std::ceil(x))
RT_REAL(Floor, std::floor(x))
RT_REAL(Inc, x + 1)
RT_REAL(Dec, x - 1)
RT_REAL(Sign, x != x ? x : (x > 0) - (x < 0))
RT_REAL(Sin, std::sin(x))
RT_REAL(Cos, std::cos(x))
RT_REAL(Tan, std::tan(x))
RT_REAL(Sec, 1 / std::cos(x))
RT_REAL(Csc, 1 / std::sin(x))
RT_REAL(Cot, 1 / std::tan(x))
RT_REAL(Asin, std::asin(x))
RT_REAL(Acos, std::acos(x))
RT_REAL(Atan, std::atan(x))
RT_REAL(Sinh, std::sinh(x))
RT_REAL(Cosh, std::cosh(x))
RT_REAL(Tanh, std::tanh(x))
RT_REAL(Asinh, x < 0 ? -std::log(std::sqrt(x * x + 1) - x) : std::log(x + std::sqrt(x * x + 1)))
RT_REAL(Acosh, std::log(x + std::sqrt(std::fma(x, x, -1.0))))
RT_REAL(Atanh, 0.5 * std::log((1 + x) / (1 - x)))
RT_REAL(Sinc, x == 0 ? 1 : std::sin(x) / x)
#undef RT_REAL

#define RT_REAL2(Name, value)                                                  \
    template <class T> void RTf##Name(const T* first, const T* second, T* result) \
    {                                                                          \
        const double x = *first, y = *second;                                  \
        if (result)                                                            \
            *result = T(value);                                                \
    }
RT_REAL2(Add, x + y)
RT_REAL2(Sub, x - y)
RT_REAL2(Mul, x * y)
RT_REAL2(Div, x / y)
RT_REAL2(Logx, std::log(y) / std::log(x))  // the base comes first
RT_REAL2(Powx, std::pow(x, y))
RT_REAL2(Atan2, std::atan2(y, x))
RT_REAL2(iScale, x * std::pow(2.0, TruncateToInt32(y)))
RT_REAL2(Mod, std::fmod(x, y))
RT_REAL2(Rem, Remainder(x, y))
#undef RT_REAL2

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

template <class T> void Store(T* result, double value)
{
    if (result)
        *result = T(value);
}

template <class T> void RTfGetMantExp(const T* x, T* mantissa, T* exponent)
{
    double power = 0;
    const double value = Mantissa(*x, &power);
    Store(mantissa, value);
    Store(exponent, power);
}

template <class T> void RTfSinCos(const T* operand, T* sine, T* cosine)
{
    const double x = *operand;
    Store(sine, std::sin(x));
    Store(cosine, std::cos(x));
}

template <class T> void RTfMaxMin(const T* first, const T* second, T* max, T* min)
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

template <auto function, class T> void RTcOf(const ComplexOf<T>* z, ComplexOf<T>* result) { *result = function(*z); }
template <class T> void RTcAdd(const ComplexOf<T>* x, const ComplexOf<T>* y, ComplexOf<T>* result)
{
    *result = Complex{double(x->re) + y->re, double(x->im) + y->im};
}
template <class T> void RTcMul(const ComplexOf<T>* x, const ComplexOf<T>* y, ComplexOf<T>* result) { *result = Multiply(*x, *y); }
template <class T> void RTcSinCos(const ComplexOf<T>* operand, ComplexOf<T>* sine, ComplexOf<T>* cosine)
{
    const Complex z = *operand;
    if (sine)
        *sine = Sin(z);
    if (cosine)
        *cosine = Cos(z);
}

// The quotient, rounded down; by 0 it is 0, and the remainder x.
int64_t RTQRemiQ(const int64_t* x, const int64_t* y, int64_t* quotient, int64_t* remainder);
uint64_t RTQRemuQ(const uint64_t* x, const uint64_t* y, uint64_t* quotient, uint64_t* remainder);

// By value. T says to what the result is rounded.
#define F_REAL(Name, value) template <class T> double F##Name(double x) { return T(value); }
#define F_REAL2(Name, value) template <class T> double F##Name(double x, double y) { return T(value); }
F_REAL2(LogX, std::log(y) / std::log(x))
F_REAL(Log2, std::log(x) / std::log(2.0))
F_REAL(Log10, std::log(x) / std::log(10.0))
F_REAL(LogN, Logn(x))
F_REAL2(PowerX, std::pow(x, y))
F_REAL(ExpX, std::exp(x))
F_REAL(Pow2X, std::pow(2.0, x))
F_REAL(Pow10X, std::pow(10.0, x))
F_REAL2(ScaleX, x * std::pow(2.0, TruncateToInt32(y)))
F_REAL2(ATan2, std::atan2(y, x))
#undef F_REAL
#undef F_REAL2

// In place.
template <class T> void FComplexRToP(T* re, T* im)
{
    const Complex polar = ToPolar({*re, *im});
    *re = T(polar.re);
    *im = T(polar.im);
}
template <class T> int32_t FComplexPToR(T* magnitude, T* angle)  // whether the magnitude was infinite
{
    const Complex polar{*magnitude, *angle}, z = FromPolar(polar);
    *magnitude = T(z.re);
    *angle = T(z.im);
    return isinf(polar.re);
}

}  // namespace gencode::math
