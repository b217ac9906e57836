// How types declare the size of a dimension or of a string: -1 for any size, a positive number for at most so many
// elements, and with the highest bit set for exactly so many.
#pragma once
#include <cstdint>

constexpr int32_t kVariableSize = -1;
constexpr bool IsFixedSize(int32_t declared) { return declared < kVariableSize; }
constexpr int32_t DeclaredCapacity(int32_t declared) { return declared & 0x7FFFFFFF; }  // of a bounded or fixed size
constexpr int32_t FixedSize(int32_t size) { return size | INT32_MIN; }
