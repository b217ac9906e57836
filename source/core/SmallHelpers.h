// Small helpers that many folders share and that belong to no family.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

// A range without room (high <= low) gives low.
constexpr int32_t Pin(int32_t value, int32_t low, int32_t high)
{
    return high <= low || value < low ? low : value > high ? high : value;
}

// Of a digit, or of a letter of either case, which counts from 10 on. No radix reaches what anything else gives.
constexpr uint32_t kNoDigit = UINT32_MAX;
constexpr uint32_t DigitValue(int32_t charOrEnd)
{
    if (charOrEnd >= '0' && charOrEnd <= '9')
        return uint32_t(charOrEnd - '0');
    const int32_t letter = (charOrEnd | 0x20) - 'a';
    return letter >= 0 && letter < 26 ? uint32_t(letter + 10) : kNoDigit;
}
constexpr int32_t HexDigitValue(char c) { return DigitValue(c) < 16 ? int32_t(DigitValue(c)) : -1; }  // -1: no such digit

struct ValueName {
    const int32_t* value;
    const char* name;
};
OUTSIDE_API const char* LookupValueName(const int32_t* value, const ValueName* table, uint32_t count);  // "<unknown value>": none

OUTSIDE_API void GetAppArgs(int32_t* count, char*** arguments);  // 0 and null: the target starts the engine without any

// Replaces oldLength bytes at *position, inside the data of the handle, by newLength bytes of any value, and moves
// *position with the data. Without memory to grow, everything stays as it was.
OUTSIDE_API [[nodiscard]] MgErr ResizeHandleRegion(void* handleVariable, uint8_t** positionInOut, uint32_t oldLength, uint32_t newLength);  // handleVariable: a UHandle*
