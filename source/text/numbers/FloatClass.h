// What a floating-point value is, by its numeric type.
#pragma once
#include "core/Types.h"
#include "text/numbers/NumericSupport.h"
#include <cstdint>

enum FloatClass : int32_t { kFinite = 0, kNegInfinity = 1, kInfinity = 2, kNaN = 3 };
extern "C" FloatClass ClassifyFloatNumber(const void* value, NumType numType);  // kFinite for all but the real float types
