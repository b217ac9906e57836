// The data spaces in which the units run that a unit's diagram calls.
#pragma once
#include "exec/dataspace/DataSpace.h"
#include <span>

struct DSCall { DataSpace* dataSpace; uint32_t word; };

inline std::span<const DSCall> CallsOf(DSHeader* header)  // empty before the data space is initialized
{
    if (!header->initialized)
        return {};
    const DSInit* const init = DSInitBlock(header);
    return {DSDatum<const DSCall>(header, init->callOffsets), size_t(init->callOffsetCount)};
}
