// Small helpers that many folders share and that belong to no family.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

extern "C" {

// Limits a value to the range from low to high. Returns low if high <= low.
constexpr int32_t Pin(int32_t value, int32_t low, int32_t high)
{
    return high <= low || value < low ? low : value > high ? high : value;
}

// Returns the value of a digit, or of a letter in either case: A is 10. Returns kNoDigit, which is larger than any
// radix, for other characters.
constexpr uint32_t kNoDigit = UINT32_MAX;
constexpr uint32_t DigitValue(int32_t charOrEnd)
{
    if (charOrEnd >= '0' && charOrEnd <= '9')
        return uint32_t(charOrEnd - '0');
    const int32_t letter = (charOrEnd | 0x20) - 'a';
    return letter >= 0 && letter < 26 ? uint32_t(letter + 10) : kNoDigit;
}
// Returns -1 if c isn't a hexadecimal digit.
constexpr int32_t HexDigitValue(char c) { return DigitValue(c) < 16 ? int32_t(DigitValue(c)) : -1; }

struct ValueName {
    const int32_t* value;
    const char* name;
};
// Returns "<unknown value>" if there is none.
OUTSIDE_API const char* LookupValueName(const int32_t* value, const ValueName* table, uint32_t count);

// Gives 0 and null: this target starts the engine without arguments.
OUTSIDE_API void GetAppArgs(int32_t* count, char*** arguments);

// Replaces oldLength bytes at *positionInOut by newLength new bytes with undefined values. handleVariable is a
// UHandle*, and the position must lie in the handle's data; it is adjusted if the data moves. If memory is exhausted,
// nothing changes.
OUTSIDE_API [[nodiscard]] MgErr ResizeHandleRegion(void* handleVariable, uint8_t** positionInOut, uint32_t oldLength, uint32_t newLength);

}
