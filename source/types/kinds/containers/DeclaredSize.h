// How types declare the size of a string or of an array dimension.
#pragma once
#include <cstdint>

// The declared size of a string or a dimension: kVariableSize for any size, a number from 0 for the largest size, or
// a result of FixedSize for an exact size.
using DeclaredSize = int32_t;

constexpr int32_t kVariableSize = -1;
constexpr bool IsFixedSize(DeclaredSize declared) { return declared < kVariableSize; }
constexpr int32_t DeclaredCapacity(DeclaredSize boundedOrFixedSize) { return boundedOrFixedSize & 0x7FFFFFFF; }
constexpr int32_t FixedSize(int32_t count) { return count | INT32_MIN; }
