// How types declare the size of a dimension or of a string: -1 for any size, a positive number for at most so many
// elements, and with the highest bit set for exactly so many.
#pragma once
#include <cstdint>

// What a type declares for a text or a dimension: kVariableSize; the most it holds, from 0; or with FixedSize, exactly that.
using DeclaredSize = int32_t;

constexpr int32_t kVariableSize = -1;
constexpr bool IsFixedSize(DeclaredSize declared) { return declared < kVariableSize; }
constexpr int32_t DeclaredCapacity(DeclaredSize boundedOrFixedSize) { return boundedOrFixedSize & 0x7FFFFFFF; }  // of a bounded or fixed size
constexpr int32_t FixedSize(int32_t count) { return count | INT32_MIN; }
