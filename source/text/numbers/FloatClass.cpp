#include "text/numbers/FloatClass.h"
#include "core/Types.h"
#include "text/numbers/NumericSupport.h"
#include <cmath>

FloatClass ClassifyFloatNumber(const void* value, NumType numType)
{
    if (NumClass(numType) != kFloat)
        return kFinite;
    double x;
    ConvertNum(numType, value, fD, &x);
    if (std::isnan(x))
        return kNaN;
    return std::isfinite(x) ? kFinite : x < 0 ? kNegInfinity : kInfinity;
}
