// Memory blocks that start at a multiple of a power of two. The record's first word is the block's address, so a
// pointer to the record serves as a handle.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

constexpr QuadChar kAlignedBlockTag = MakeQuadChar("FAKE");

struct AlignedBlock {
    UPtr data;           // null: it has no block
    AlignedBlock* self;
    QuadChar tag;
    void* raw;           // as allocated
    int32_t size;        // as asked for
    int32_t alignment;   // 0 without a block
    uint32_t rawSize;
};
static_assert(sizeof(AlignedBlock) == 28);

void AlignedBlockInit(AlignedBlock* record);
// Cleared memory. kArgErr: no power of two, a negative size, or it has a block. kMemErr: it has none.
// Room lies behind it, where it can grow.
// alignment: in bytes: any power of two.
[[nodiscard]] MgErr AlignedBlockAlloc(AlignedBlock* emptyRecord, int32_t alignment, int32_t size, uint32_t spareSize = 0);
// The block may move. kArgErr: there is none. kMemErr: it stays as it is.
[[nodiscard]] MgErr AlignedBlockResize(AlignedBlock* filledRecord, int32_t newSize);
void AlignedBlockFree(AlignedBlock* record);
inline int32_t AlignedBlockSize(const AlignedBlock* record) { return record->size; }
inline UHandle AlignedBlockHandle(AlignedBlock* record) { return &record->data; }

// A record of its own with its block. Null: no memory.
OUTSIDE_API AlignedBlock* NewAlignedBlock(int32_t size);
AlignedBlock* NewCodeBlock(int32_t size);  // from 1 byte; the processor can run it, and it is near the engine's routines
int32_t AlignedBlockRecordSize(OrNull<const AlignedBlock*> record);  // 0: there is no block
int32_t DisposeAlignedBlock(OrNull<AlignedBlock*> record);   // either kind. 1: null or no such record, nothing done
