// Blocks with their length before them, as the protocols of development hosts and remote panels pack them, big-endian. An
// empty one is its length alone.
#pragma once
#include "core/memory/AutoDeletor.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include <span>

// Packets are used again and again, and only grow. kMemErr: *out is 0.
[[nodiscard]] MgErr SetPacketSize(UHandle packet, uint32_t size, uint32_t* out);

// Where to go on writing, or reading.
template <class Byte> struct PacketCursor {
    Byte* at;
    uint32_t room;
    void Pass(uint32_t size) { at += size, room -= size; }
};
using PacketWriter = PacketCursor<uint8_t>;
using PacketReader = PacketCursor<const uint8_t>;

// Without room for it, reported, nothing is written.
void PackageBlock(PacketWriter* cursor, uint32_t size, OrNull<const void*> bytes);
void PackageHandle(PacketWriter* cursor, uint32_t size, OrNull<UHandle> handle);

// The next block, where it lies. False: a wrong length, and the data stay as they are.
[[nodiscard]] bool TakeBlock(std::span<const uint8_t>* dataInOut, std::span<const uint8_t>* block);

// A new handle of the caller. Null: an empty block; a wrong length, reported, where the cursor stays; or kMemErr.
OUTSIDE_API [[nodiscard]] UHandle ExtractHandle(PacketReader* cursor, MgErr* err);

// A new handle. kFailureErr: it is no path; kMemErr, *size is right then. Null is the absent path.
[[nodiscard]] MgErr FlattenPathToHandle(OrNull<ConstPath> path, uint32_t* size, UHandle* newHandle);
