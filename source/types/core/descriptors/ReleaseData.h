// Letting go of data for good. TDR::DeflateData takes one datum, whatever the end says, and without its last argument only
// empties it: then the memory stays.
#pragma once
#include "types/core/descriptors/TDR.h"

inline void ReleaseDatum(const TDR& type, void* datum) { (void)type.DeflateDatum(datum, true); }

// For a datum that a program goes on with: its handles are released, and objects are their class's default.
void EmptyDatum(const TDR& type, void* datum);

// So many, one after the other. The bytes released.
inline int32_t ReleaseData(const TDImp& type, void* first, uint32_t count)
{
    const uint32_t size = type.DataSizeCore(nullptr);
    int32_t released = 0;
    if (!first || !size || !type.DataShape(kShapeHoldsHandles))
        return released;  // there may be a billion data without handles
    for (auto* datum = static_cast<uint8_t*>(first); count; count--, datum += size)
        released += type.DeflateData(datum, datum + size, true);
    return released;
}
inline int32_t ReleaseData(const TDR& type, void* first, uint32_t count) { return type ? ReleaseData(*type.GetTDImpPtr(), first, count) : 0; }
