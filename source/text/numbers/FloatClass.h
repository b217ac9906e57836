// What a floating-point value is, by its numeric type.
#pragma once
#include <cstdint>

enum FloatClass : int32_t { kFinite = 0, kNegInfinity = 1, kInfinity = 2, kNaN = 3 };
extern "C" int32_t ClassifyFloatNumber(const void* value, int32_t numType);  // kFinite for all but the real float types
