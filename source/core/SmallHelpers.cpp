/*
 * Finds the name of a value in a table, reports an empty argument list, and resizes a region
 * inside a handle's data; the three functions share no state.
 */
#include "core/SmallHelpers.h"
#include "core/memory/MemoryManager.h"

const char* LookupValueName(const int32_t* value, const ValueName* table, uint32_t count)
{
    // Compares the values, not their addresses. If a value occurs twice, the first entry wins.
    for (uint32_t i = 0; i < count; i++)
        if (*table[i].value == *value)
            return table[i].name;
    return "<unknown value>";
}

void GetAppArgs(int32_t* count, char*** arguments)
{
    *count = 0;
    *arguments = nullptr;
}

MgErr ResizeHandleRegion(void* handleVariable, uint8_t** positionInOut, uint32_t oldLength, uint32_t newLength)
{
    UHandle& handle = *static_cast<UHandle*>(handleVariable);
    // Kept as an offset, because resizing may move the data.
    uint32_t offset = uint32_t(*positionInOut - *handle);
    uint32_t size = DSGetHandleSize(handle);
    uint32_t rest = size - offset - oldLength;
    // Growth comes before the move, to make room for the tail; shrinking comes after it, or the
    // tail would be cut off. With size 10, offset 2, oldLength 3 and newLength 5, the handle grows
    // to 12 and the last 5 bytes move from 5 to 7.
    if (newLength > oldLength)
        if (MgErr err = DSSetHandleSizeOrDispose(&handle, size + newLength - oldLength))
            return err;
    uint8_t* region = *handle + offset;
    MoveBlock(region + oldLength, region + newLength, rest);
    if (newLength < oldLength)
        if (MgErr err = DSSetHandleSizeOrDispose(&handle, size + newLength - oldLength))
            return err;
    *positionInOut = handle ? *handle + offset : nullptr;
    return kNoErr;
}
