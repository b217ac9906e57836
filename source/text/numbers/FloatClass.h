// Tells whether a floating-point value is finite, infinite or NaN.
#pragma once
#include "core/Types.h"
#include "text/numbers/NumericSupport.h"
#include <cstdint>

enum FloatClass : int32_t { kFinite = 0, kNegInfinity = 1, kInfinity = 2, kNaN = 3 };
extern "C" FloatClass ClassifyFloatNumber(const void* value, NumType numType);  // returns kFinite for all types except fS, fD and fX
