#include "core/ByteOrder.h"
#include <algorithm>

static void Reverse(void* field, int size)
{
    auto bytes = static_cast<uint8_t*>(field);
    std::reverse(bytes, bytes + size);
}

int32_t ReadBE16(const void* field) { return int16_t(ReadBigEndian<uint16_t>(field)); }
uint32_t ReadBE32(const void* field) { return ReadBigEndian<uint32_t>(field); }
uint64_t ReadBE64(const void* field) { return ReadBigEndian<uint64_t>(field); }

int32_t WriteBE16(void* field, int32_t value)
{
    WriteBigEndian(field, uint16_t(value));
    return value;
}
uint32_t WriteBE32(void* field, uint32_t value) { return WriteBigEndian(field, value); }
uint64_t WriteBE64(void* field, uint64_t value) { return WriteBigEndian(field, value); }

void SwapBW(void* field) { Reverse(field, 2); }
void RevBL(void* field) { Reverse(field, 4); }
void RevBQ(void* field) { Reverse(field, 8); }
void SwapWL(void* field)
{
    auto bytes = static_cast<uint8_t*>(field);
    std::swap_ranges(bytes, bytes + 2, bytes + 2);
}
