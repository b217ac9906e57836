// Small helpers that many folders share and that belong to no family.
#pragma once
#include "core/Types.h"

// A range without room (high <= low) gives low.
constexpr int32_t Pin(int32_t value, int32_t low, int32_t high)
{
    return high <= low || value < low ? low : value > high ? high : value;
}

struct ValueName {
    const int32_t* value;
    const char* name;
};
const char* LookupValueName(const int32_t* value, const ValueName* table, uint32_t count);  // "<unknown value>": none

void GetAppArgs(int32_t* count, char*** arguments);  // 0 and null: the target starts the engine without any

// Replaces oldLength bytes at *position, inside the data of the handle, by newLength bytes of any value, and moves
// *position with the data. An error leaves everything as it was.
[[nodiscard]] MgErr ResizeHandleRegion(void* handleVariable, uint8_t** position, uint32_t oldLength, uint32_t newLength);
