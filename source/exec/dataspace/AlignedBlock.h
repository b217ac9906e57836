// Memory blocks whose address is a multiple of a power of two. The first field of the record is the
// block's address, so a pointer to the record can be used as a handle.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

constexpr QuadChar kAlignedBlockTag = MakeQuadChar("FAKE");

struct AlignedBlock {
    UPtr data;  // null if the record has no block
    AlignedBlock* self;
    QuadChar tag;
    void* raw;          // the address that was allocated
    int32_t size;       // the size that was requested
    int32_t alignment;  // 0 if the record has no block
    uint32_t rawSize;
};
static_assert(sizeof(AlignedBlock) == 28);

void AlignedBlockInit(AlignedBlock* record);
// Allocates a block of zeros. spareSize bytes are kept free behind the block for growing. Returns
// kArgErr if the alignment isn't a power of two, the size is negative or the record already has a
// block. After kMemErr the record has no block.
[[nodiscard]] MgErr AlignedBlockAlloc(AlignedBlock* emptyRecord, int32_t alignment, int32_t size, uint32_t spareSize = 0);
// The block may move. Returns kArgErr if the record has no block. After kMemErr the block is
// unchanged.
[[nodiscard]] MgErr AlignedBlockResize(AlignedBlock* filledRecord, int32_t newSize);
void AlignedBlockFree(AlignedBlock* record);
inline int32_t AlignedBlockSize(const AlignedBlock* record) { return record->size; }
inline UHandle AlignedBlockHandle(AlignedBlock* record) { return &record->data; }

// Creates a record together with its block. Returns null when memory is exhausted.
CPP_API AlignedBlock* NewAlignedBlock(int32_t size);
AlignedBlock* NewCodeBlock(int32_t size);  // at least 1 byte; the memory is executable and lies near the engine's routines
int32_t AlignedBlockRecordSize(OrNull<const AlignedBlock*> record);  // 0 if the record has no block
// Frees a record of either kind together with its block. Returns 1 and does nothing if record is
// null or isn't such a record.
int32_t DisposeAlignedBlock(OrNull<AlignedBlock*> record);
