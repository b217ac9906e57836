#include "exec/dataspace/AlignedBlock.h"
#include "core/memory/CodeMemory.h"
#include "core/memory/MemoryManager.h"
#include "platform/Processor.h"
#include <algorithm>
#include <cstring>
#include <new>

static constexpr int32_t kRecordAlignment = 64;

void AlignedBlockInit(AlignedBlock* record)
{
    *record = {};
    record->tag = kAlignedBlockTag;
    record->self = record;
}

// Replaces the record's block by a new one. The caller has to keep or release the old block.
static MgErr TakeNewBlock(AlignedBlock* record, int32_t alignment, int32_t size, uint32_t room = 0)
{
    const uint32_t rawSize = uint32_t(size) + uint32_t(alignment) + room;
    void* const raw = DSNewPClr(rawSize);
    if (!raw)
        return kMemErr;
    const uintptr_t start = (uintptr_t(raw) + alignment - 1) & ~uintptr_t(alignment - 1);
    record->data = reinterpret_cast<UPtr>(start);
    record->raw = raw;
    record->size = size;
    record->alignment = alignment;
    record->rawSize = rawSize;
    return kNoErr;
}

MgErr AlignedBlockAlloc(AlignedBlock* emptyRecord, int32_t alignment, int32_t size, uint32_t spareSize)
{
    if (emptyRecord->data || size < 0 || alignment <= 0 || (alignment & (alignment - 1)))
        return kArgErr;
    return TakeNewBlock(emptyRecord, alignment, size, spareSize);
}

MgErr AlignedBlockResize(AlignedBlock* filledRecord, int32_t newSize)
{
    if (filledRecord->alignment == 0 || newSize < 0)
        return kArgErr;
    const uint32_t room = filledRecord->rawSize - uint32_t(filledRecord->data - static_cast<UPtr>(filledRecord->raw));
    if (newSize >= filledRecord->size && uint32_t(newSize) <= room) {
        filledRecord->size = newSize;
        return kNoErr;
    }
    const AlignedBlock old = *filledRecord;
    if (const MgErr err = TakeNewBlock(filledRecord, old.alignment, newSize))
        return err;
    std::memcpy(filledRecord->data, old.data, std::min(old.size, newSize));
    (void)DSDisposePtr(old.raw);  // the block is never null
    return kNoErr;
}

// Returns whether the block holds code. Code lies in memory of its own, which has no room for aligning.
static bool IsCode(const AlignedBlock* record) { return record->data && record->rawSize == 0; }

void AlignedBlockFree(AlignedBlock* record)
{
    if (IsCode(record))
        CodeMemoryDispose(record->raw);
    else if (record->raw)
        (void)DSDisposePtr(record->raw);
    *record = {};
}

static AlignedBlock* NewRecord()
{
    AlignedBlock* const record = new (std::nothrow) AlignedBlock;
    if (record)
        AlignedBlockInit(record);
    return record;
}

AlignedBlock* NewAlignedBlock(int32_t size)
{
    AlignedBlock* record = NewRecord();
    if (record && AlignedBlockAlloc(record, kRecordAlignment, size)) {
        delete record;
        record = nullptr;
    }
    return record;
}

AlignedBlock* NewCodeBlock(int32_t size)
{
    void* const code = size > 0 ? NewCodeMemory(size) : nullptr;
    AlignedBlock* const record = code ? NewRecord() : nullptr;
    if (!record) {
        CodeMemoryDispose(code);
        return nullptr;
    }
    record->data = static_cast<UPtr>(code);
    record->raw = code;
    record->size = size;
    return record;
}

int32_t AlignedBlockRecordSize(OrNull<const AlignedBlock*> record)
{
    return record && record->tag == kAlignedBlockTag && record->data ? record->size : 0;
}

int32_t DisposeAlignedBlock(OrNull<AlignedBlock*> record)
{
    if (!record || record->tag != kAlignedBlockTag)
        return 1;
    AlignedBlockFree(record);
    delete record;
    return 0;
}
