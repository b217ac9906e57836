/*
 * Writes and reads blocks that consist of a 32-bit big-endian length and that many bytes. Writers
 * and readers move a cursor whose room shrinks as its position advances, and each length is
 * compared with the room before data are touched.
 */
#include "net/PacketBlocks.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "files/paths/PathFlatten.h"
#include "files/paths/PathFunctions.h"
#include <cstring>

static constexpr uint32_t kLength = sizeof(uint32_t);

MgErr SetPacketSize(UHandle packet, uint32_t size, uint32_t* out)
{
    // A handle of 100 bytes stays that large for a packet of 40, and *out is then 40.
    const MgErr err = DSGetHandleSize(packet) >= size ? kNoErr : DSSetHandleSize(packet, size);
    *out = err ? 0 : size;
    return err;
}

void PackageBlock(PacketWriter* cursor, uint32_t size, OrNull<const void*> bytes)
{
    // Room for the length is tested first, or the subtraction would wrap. With a room of 10, a
    // size of 6 fits exactly and 7 is refused.
    if (cursor->room < kLength || cursor->room - kLength < size) {
        DBG_REPORT(kDAbort, "Error packaging");
        return;
    }
    WriteBE32(cursor->at, size);
    if (size)
        std::memcpy(cursor->at + kLength, bytes, size);
    cursor->Pass(kLength + size);
}

// With a size of 0 the handle isn't dereferenced, so it may be null.
void PackageHandle(PacketWriter* cursor, uint32_t size, OrNull<UHandle> handle) { PackageBlock(cursor, size, size ? *handle : nullptr); }

bool TakeBlock(std::span<const uint8_t>* dataInOut, std::span<const uint8_t>* block)
{
    const uint32_t length = dataInOut->size() < kLength ? 0 : ReadBE32(dataInOut->data());
    if (dataInOut->size() < kLength || length > dataInOut->size() - kLength)
        return false;
    *block = dataInOut->subspan(kLength, length);
    *dataInOut = dataInOut->subspan(kLength + length);
    return true;
}

UHandle ExtractHandle(PacketReader* cursor, MgErr* err)
{
    *err = kNoErr;
    if (cursor->room < kLength) {
        DBG_REPORT(kDPrintf, "ExtractHandle: not enough room for data size");
        return nullptr;
    }
    const int32_t size = int32_t(ReadBE32(cursor->at));
    // Lengths from 0x80000000 on turn negative and are refused.
    if (size < 0) {
        DBG_REPORT(kDPrintf, "ExtractHandle: bogus data size: " << size);
        return nullptr;
    }
    if (uint32_t(size) > cursor->room - kLength) {
        DBG_REPORT(kDPrintf, "ExtractHandle: given size is too large");
        return nullptr;
    }
    cursor->Pass(kLength);
    // An empty block still moves the cursor past its length, unlike a wrong one, though both
    // return null with kNoErr.
    if (size == 0)
        return nullptr;
    const UHandle handle = DSNewHandle(uint32_t(size));
    if (!handle) {
        *err = kMemErr;
        return nullptr;
    }
    std::memcpy(*handle, cursor->at, uint32_t(size));
    cursor->Pass(uint32_t(size));
    return handle;
}

MgErr FlattenPathToHandle(OrNull<ConstPath> path, uint32_t* size, UHandle* newHandle)
{
    *newHandle = nullptr;
    *size = 0;
    if (path && !FIsAPathOrNotAPath(path))
        return kFailureErr;
    *size = FFlattenPath(path, nullptr);
    *newHandle = DSNewHClr(*size);
    if (!*newHandle)
        return kMemErr;
    (void)FFlattenPath(path, **newHandle);
    return kNoErr;
}
