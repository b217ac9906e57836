// An array of numbers as compiled code and external code know it.
#pragma once
#include <cstdint>

struct Int32Array {
    int32_t count;
    int32_t elements[1];
};
using Int32ArrayHandle = Int32Array**;
