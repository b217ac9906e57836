// Reads and writes big-endian numbers at any alignment, and reverses the byte order of a field in place.
#pragma once
#include "core/MgErr.h"
#include "platform/OutsideApi.h"
#include <algorithm>
#include <bit>
#include <cstring>

// External code calls these by name.
extern "C" {
int32_t ReadBE16(const void* field);                  // signed
int32_t WriteBE16(void* field, int32_t value);        // both Write functions return value
uint32_t ReadBE32(const void* field);
uint32_t WriteBE32(void* field, uint32_t value);
uint64_t ReadBE64(const void* field);
uint64_t WriteBE64(void* field, uint64_t value);

OUTSIDE_API void SwapBW(void* field);  // 1 2             becomes 2 1
OUTSIDE_API void SwapWL(void* field);  // 1 2 3 4         becomes 3 4 1 2
void RevBL(void* field);   // 1 2 3 4         becomes 4 3 2 1
OUTSIDE_API void RevBQ(void* field);   // 1 2 3 4 5 6 7 8 becomes 8 7 6 5 4 3 2 1
}

// Inline versions of the functions for big-endian numbers. The field may be at any address.
template <class T> T BigEndian(T value)  // converts from this processor's byte order, or to it
{
    if constexpr (std::endian::native != std::endian::big)
        std::reverse(reinterpret_cast<uint8_t*>(&value), reinterpret_cast<uint8_t*>(&value + 1));
    return value;
}
template <class T> T ReadBigEndian(const void* field)
{
    T value;
    std::memcpy(&value, field, sizeof value);
    return BigEndian(value);
}
template <class T> T WriteBigEndian(void* field, T value)
{
    const T stored = BigEndian(value);
    std::memcpy(field, &stored, sizeof stored);
    return value;
}
