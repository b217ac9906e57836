// Letting go of data for good. TDR::DeflateData takes one datum, whatever the end says, and without its last argument only
// empties it: then the memory stays.
#pragma once
#include "types/core/descriptors/TDR.h"

inline void ReleaseDatum(const TDR& type, OrNull<void*> datum) { (void)type.DeflateDatum(datum, true); }

// For a datum that a program goes on with: released, but for the defaults that it relies on, of objects and of bounded and fixed sizes.
void EmptyDatum(const TDR& typeOrNone, OrNull<void*> datum);

// Of data of that size, one after the other, the first that isn't all zero, or their end. The others hold nothing, and there may be
// millions of them.
const uint8_t* FirstInUse(const uint8_t* datum, const uint8_t* end, uint32_t size);

// So many, one after the other. The bytes released.
int32_t ReleaseData(const TDImp& type, OrNull<void*> first, uint32_t count);

inline int32_t ReleaseData(const TDR& typeOrNone, OrNull<void*> first, uint32_t count)
{
    return typeOrNone ? ReleaseData(*typeOrNone.GetTDImpPtr(), first, count) : 0;
}
