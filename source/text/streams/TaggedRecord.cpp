#include "text/streams/TaggedRecord.h"
#include "core/ByteOrder.h"
#include "core/Types.h"
#include <algorithm>
#include <bit>

constexpr uint32_t kKindMask = 0xE000;
constexpr uint32_t kSizedKind = 0x4000, kBareKind = 0x8000, kPlainKind = 0;  // there are no other kinds
constexpr uint32_t kBlockTag = 0x800, kBlockListTag = 0x801, kWideTag = 0x802;

static uint32_t ReadLE16(const uint8_t* p) { return uint32_t(p[0] | p[1] << 8); }
static uint32_t ReadLE32(const uint8_t* p) { return __builtin_bswap32(ReadBE32(p)); }

// Returns the size of a block; 0 if it is corrupt. A block begins with its size, which includes these four bytes.
static uint32_t BlockSize(const uint8_t* block, uint32_t room)
{
    const uint32_t size = room < 4 ? 0 : ReadLE32(block);
    return size >= 4 && size <= room ? size : 0;
}

// Returns the size of the head and `count` blocks after it; 0 if one of them is corrupt.
static uint32_t SizeWithBlocks(const uint8_t* record, uint32_t room, uint32_t head, int32_t count)
{
    uint32_t size = head;
    for (; count > 0; --count) {
        const uint32_t block = size <= room ? BlockSize(record + size, room - size) : 0;
        if (!block)
            return 0;
        size += block;
    }
    return size;
}

uint32_t MdtRecordSize(const uint8_t* record, const uint8_t* end)
{
    const uint32_t room = uint32_t(end - record);
    if (room < 2)
        return 0;
    uint32_t size = 2;
    const uint32_t header = ReadLE16(record);
    if ((header & kKindMask) == kSizedKind)
        size = SizeWithBlocks(record, room, 2, 1);
    else if (header == kBlockTag)
        size = SizeWithBlocks(record, room, 4, 1);
    else if (header == kBlockListTag)
        size = room < 4 ? 0 : SizeWithBlocks(record, room, 4, int16_t(ReadLE16(record + 2)));
    else if (header == kWideTag)
        size = 10;
    else if ((header & kKindMask) != kBareKind && (header & kKindMask) != kPlainKind)
        size = 0;
    return size <= room ? size : 0;
}

const uint8_t* MdtNextRecord(const uint8_t* record, const uint8_t* end, OrNull<uint16_t*> header)
{
    const uint32_t size = MdtRecordSize(record, end);
    if (!size)
        return nullptr;
    const uint8_t* next = record + size;
    if (header)
        *header = uint16_t(end - next >= 2 ? ReadLE16(next) : 0);
    return next;
}

static bool IsTagged(OrNull<const uint8_t*> record, const uint8_t* end)
{
    return record && end - record >= 2 && (ReadLE16(record) & kKindMask) != kPlainKind;
}

const uint8_t* MdtSkipTaggedRecords(const uint8_t* block, const uint8_t* end)
{
    const uint8_t* record = end - block < 4 ? nullptr : block + 4;
    while (IsTagged(record, end))
        record = MdtNextRecord(record, end, nullptr);
    return record && end - record >= 2 ? record : nullptr;
}

const uint8_t* MdtFindTaggedRecord(OrNull<const uint8_t*> records, const uint8_t* end, uint32_t tag)
{
    const uint8_t* record = records;
    while (IsTagged(record, end) && ReadLE16(record) != (tag | kSizedKind))
        record = MdtNextRecord(record, end, nullptr);
    return IsTagged(record, end) && MdtRecordSize(record, end) ? record : nullptr;
}

const uint8_t* MdtFindTaggedPayload(OrNull<const uint8_t*> records, const uint8_t* end, uint32_t tag)
{
    const uint8_t* record = MdtFindTaggedRecord(records, end, tag);
    return record ? record + 2 : nullptr;
}

uint32_t MdtUnitCount(uint32_t size) { return std::bit_ceil(std::max(size / 8 + (size % 8 != 0), 1u)); }
