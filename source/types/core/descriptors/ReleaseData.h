// Releasing data. TDR::DeflateData releases exactly one datum, wherever the given end is. If its last argument is
// false, it empties the datum but keeps the memory.
#pragma once
#include "types/core/descriptors/TDR.h"

inline void ReleaseDatum(const TDR& type, OrNull<void*> datum) { (void)type.DeflateDatum(datum, true); }

// Empties a datum that the program will use again. Objects, and data with a bounded or fixed size, get their default
// value back, because programs rely on it.
void EmptyDatum(const TDR& typeOrNone, OrNull<void*> datum);

// Returns the first datum between `datum` and `end` that isn't all zero, or `end`. Each datum has `size` bytes.
// Zeroed data hold nothing, and there may be millions of them to skip.
const uint8_t* FirstInUse(const uint8_t* datum, const uint8_t* end, uint32_t size);

// Releases `count` data that are stored in a row. Returns the number of bytes released.
int32_t ReleaseData(const TDImp& type, OrNull<void*> first, uint32_t count);

inline int32_t ReleaseData(const TDR& typeOrNone, OrNull<void*> first, uint32_t count)
{
    return typeOrNone ? ReleaseData(*typeOrNone.GetTDImpPtr(), first, count) : 0;
}
