// Copies data to places that other code reads. If a copy fails, the old value remains complete.
#pragma once
#include "data/space/TempDatum.h"
#include <algorithm>

// Enlarges the destination's handles, without changing its value, so that copying the source needs no memory. Returns
// kMemErr if memory is exhausted, or kNotSupportedErr if such data has to be copied to a temporary place first.
[[nodiscard]] MgErr MakeRoomForCopy(const TDR& type, const void* source, void* destination);

// Makes a copy in a temporary place, then exchanges it with the destination. copyTo(void* place) writes the new value
// and returns a MgErr.
template <class Copy> [[nodiscard]] MgErr CopyAside(const TDR& type, void* destination, Copy copyTo)
{
    TempDatum copy;
    copy.Init(type);
    if (!copy.GetData())
        return kMemErr;
    if (const MgErr err = copyTo(copy.GetData()))
        return err;
    auto* const value = static_cast<uint8_t*>(destination);
    std::swap_ranges(value, value + type.DataSize(), static_cast<uint8_t*>(copy.GetData()));
    return kNoErr;
}

// Copies the source to the destination as a whole. copyTo(void* place) writes the new value and returns a MgErr.
template <class Copy> [[nodiscard]] MgErr CopyWhole(const TDR& type, const void* source, void* destination, Copy copyTo)
{
    if (!source || !destination)
        return kArgErr;
    const MgErr err = MakeRoomForCopy(type, source, destination);
    if (err == kNotSupportedErr)
        return CopyAside(type, destination, copyTo);
    return err ? err : copyTo(destination);
}
