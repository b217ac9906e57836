// The data of handles. Only the memory manager uses this.
//
// Its header lies directly below it. Large data is aligned for the elements behind a count of 4 or 8 bytes; it
// then begins somewhere inside its allocation, whose first word holds the allocation's size.
#pragma once
#include "core/Types.h"

struct DataHeader {
    uint32_t size;
    uint32_t* raw;  // the allocation; null: it begins with this header
};
static_assert(sizeof(DataHeader) == 8);

inline DataHeader* HeaderOf(UPtr data) { return reinterpret_cast<DataHeader*>(data) - 1; }

UPtr NewData(uint32_t size);  // null when memory is exhausted
void DisposeData(UPtr data);
// Where the data lies now; null when memory is exhausted, and then nothing has changed.
UPtr ResizeData(UPtr data, uint32_t size);
