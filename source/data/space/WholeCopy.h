// Copies into places that somebody else reads: all of the new value is there afterwards, or what was there before.
#pragma once
#include "data/space/TempDatum.h"
#include <algorithm>

// A copy of the source takes no memory there then. What the destination has stays the same value. Else kMemErr; or kNotSupportedErr:
// such data have to be copied aside.
[[nodiscard]] MgErr MakeRoomForCopy(const TDR& type, const void* source, void* destination);

// copyTo(place) makes the new value, and gives its error.
template <class Copy> [[nodiscard]] MgErr CopyAside(const TDR& type, void* destination, Copy copyTo)  // MgErr copyTo(void* place)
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

template <class Copy> [[nodiscard]] MgErr CopyWhole(const TDR& type, const void* source, void* destination, Copy copyTo)  // MgErr copyTo(void* place)
{
    if (!source || !destination)
        return kArgErr;
    const MgErr err = MakeRoomForCopy(type, source, destination);
    if (err == kNotSupportedErr)
        return CopyAside(type, destination, copyTo);
    return err ? err : copyTo(destination);
}
