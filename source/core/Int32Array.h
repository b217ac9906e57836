// An array of numbers in the layout that compiled code and external code use.
#pragma once
#include <cstdint>

struct Int32Array {
    int32_t count;
    int32_t elements[1];
};
using Int32ArrayHandle = Int32Array**;
