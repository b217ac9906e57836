// Arrays of numbers that the VISA library reads and writes for programs.
#pragma once
#include "instruments/visa/VisaLibrary.h"
#include "types/core/DSTM.h"

// A one-dimensional array, as programs have it. Elements of 64 bits begin at byte 8.
template <class Value> struct VisaArray {
    int32_t count;
    Value values[1];
};

template <class Value> Value* FirstOf(OrNull<UHandle> array) { return array ? reinterpret_cast<VisaArray<Value>*>(*array)->values : nullptr; }
inline uint32_t CountOf(OrNull<UHandle> array) { return array ? uint32_t(reinterpret_cast<VisaArray<uint32_t>*>(*array)->count) : 0; }

// Resizes an array with elements of type typeCode, and stores its new count. Returns kArgErr if typeCode isn't one of a number, or
// kMemErr.
[[nodiscard]] MgErr SetVisaArraySize(int32_t typeCode, UHandle* array, uint32_t count);
