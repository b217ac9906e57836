// Arrays of numbers between programs and the VISA library, which reads and writes the elements themselves.
#pragma once
#include "instruments/visa/VisaLibrary.h"
#include "types/core/DSTM.h"

// One dimension, as programs have it. Elements of 64 bits begin at byte 8.
template <class Value> struct VisaArray {
    int32_t count;
    Value values[1];
};

template <class Value> Value* FirstOf(OrNull<UHandle> array) { return array ? reinterpret_cast<VisaArray<Value>*>(*array)->values : nullptr; }
inline uint32_t CountOf(OrNull<UHandle> array) { return array ? uint32_t(reinterpret_cast<VisaArray<uint32_t>*>(*array)->count) : 0; }

// typeCode: of its elements. Gives the array its size, and says so in it. kArgErr: no code of numbers; kMemErr
[[nodiscard]] MgErr SetVisaArraySize(RegisterTypeCode typeCode, UHandle* array, uint32_t count);
