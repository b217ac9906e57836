// Blocks of data that begin with their length, big-endian, as the protocols of development hosts and remote panels
// use them. An empty block is a length of 0 alone.
#pragma once
#include "core/memory/AutoDeletor.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include <span>

// Sets the size of a packet. Its memory is reused and only ever grows. With kMemErr, *out is 0.
[[nodiscard]] MgErr SetPacketSize(UHandle packet, uint32_t size, uint32_t* out);

// The position where the next bytes are written or read.
template <class Byte> struct PacketCursor {
    Byte* at;
    uint32_t room;
    void Pass(uint32_t size) { at += size, room -= size; }
};
using PacketWriter = PacketCursor<uint8_t>;
using PacketReader = PacketCursor<const uint8_t>;

// Append a block. If there is no room for it, they report that and write nothing.
void PackageBlock(PacketWriter* cursor, uint32_t size, OrNull<const void*> bytes);
void PackageHandle(PacketWriter* cursor, uint32_t size, OrNull<UHandle> handle);

// Takes the next block, without copying it. Returns false if its length is wrong, and leaves the data as they are.
[[nodiscard]] bool TakeBlock(std::span<const uint8_t>* dataInOut, std::span<const uint8_t>* block);

// Copies the next block into a new handle, which the caller owns. Returns null if the block is empty, if its length
// is wrong (reported; the cursor doesn't move), or with kMemErr.
CPP_API [[nodiscard]] UHandle ExtractHandle(PacketReader* cursor, MgErr* err);

// Makes a new handle with the flattened path; null stands for the absent path. Returns kFailureErr if it isn't a
// path, or kMemErr; *size is right even then.
[[nodiscard]] MgErr FlattenPathToHandle(OrNull<ConstPath> path, uint32_t* size, UHandle* newHandle);
