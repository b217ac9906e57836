// Numbers with twice the precision of a double, for formulas in which rounding errors would add up or large
// terms cancel out.
#pragma once
#include <cmath>

namespace gencode::math {

// rest is the part that was lost when value was rounded.
struct Exact {
    double value, rest;
};

constexpr Exact Sum(double larger, double smaller)
{
    const double sum = larger + smaller;
    return {sum, smaller - (sum - larger)};
}
constexpr Exact Sum(Exact x, Exact y)
{
    const bool isSmaller = std::fabs(x.value) < std::fabs(y.value);
    const Exact sum = isSmaller ? Sum(y.value, x.value) : Sum(x.value, y.value);
    return {sum.value, sum.rest + x.rest + y.rest};
}
constexpr Exact Product(Exact x, Exact y)
{
    const double product = x.value * y.value;
    return {product, std::fma(x.value, y.value, -product) + x.value * y.rest + x.rest * y.value};
}
constexpr double Quotient(Exact x, Exact y, double inverse)  // inverse: 1 / y
{
    const double quotient = x.value * inverse;
    return quotient - (std::fma(quotient, y.value, -x.value) - x.rest + quotient * y.rest) * inverse;
}
constexpr Exact Inverse(Exact x)
{
    const double inverse = 1 / x.value;
    return {inverse, -(std::fma(inverse, x.value, -1) + inverse * x.rest) * inverse};
}
constexpr Exact Negative(Exact x) { return {-x.value, -x.rest}; }

}  // namespace gencode::math
