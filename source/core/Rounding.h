// Functions that round to the nearest integer, under the names that the support library uses
// (core/FloatingPointSupport.h).
#pragma once
#include "core/FloatingPointSupport.h"

extern "C" {

inline int32_t RndToNearest(double x) { return Float64ToInt32(x); }
inline uint32_t RndToNearestU32(double x) { return Float64ToUInt32(x); }
inline int64_t RndToNearestI64(double x) { return Float64ToInt64(x); }
inline uint64_t RndToNearestU64(double x) { return Float64ToUInt64(x); }

}
