/*
 * Flattens a datum into memory supplied by the caller, and rebuilds a datum from such bytes.
 * Reading first tries UnflattenPlain, which handles simple data without a stream, and otherwise
 * sets up a JQDataReader over the bytes. Both ways report the bytes consumed, so that a caller can
 * go on behind them.
 */
#include "data/space/FlatBuffer.h"
#include "data/space/PlainData.h"
#include "types/core/descriptors/ReleaseData.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"

uint8_t* FlattenDataToBuffer(void* buffer, const TDR& type, OrNull<const void*> datum, uint32_t version, OrNull<IRefnumExchange*> refnums)
{
    // The real size of the buffer isn't known here, so this limit stops nothing; the caller must
    // have measured the datum.
    StaticOutputBuf output(buffer, INT32_MAX);
    JQDataWriter writer(&output, version, GetNonSwappingEndianizer());
    writer.GetDataOptions()->refnums = refnums;
    writer.WriteData(type, datum, 1);
    return static_cast<uint8_t*>(buffer) + output.GetBytesWritten();
}

uint32_t UnflattenDataFromBuffer(const void* bytes, uint32_t length, const TDR& type, OrNull<void*> datum, OrNull<const JQContext*> context,
                                 OrNull<MgErr*> err, uint32_t version, const Endianizer* order, int32_t options, OrNull<RoomForData*> room,
                                 OrNull<IRefnumExchange*> refnums)
{
    // A result of 0 means that nothing was read this way, and the stream starts again from the
    // first byte.
    const uint32_t read = datum ? UnflattenPlain(type, static_cast<const uint8_t*>(bytes), length, datum, version, order) : 0;
    if (!read)
        return UnflattenByStream(bytes, length, type, datum, context, err, version, order, options, room, refnums);
    if (err)
        *err = kNoErr;
    return read;
}

uint32_t UnflattenByStream(OrNull<const void*> bytes, uint32_t length, const TDR& type, OrNull<void*> datum, OrNull<const JQContext*> context,
                           OrNull<MgErr*> err, uint32_t version, const Endianizer* order, int32_t options, OrNull<RoomForData*> room,
                           OrNull<IRefnumExchange*> refnums)
{
    MemInputBuf input(bytes, length);
    JQDataReader reader(&input, version, context, order, options);
    reader.ShareRoom(room);
    reader.GetDataOptions()->refnums = refnums;
    const uint32_t read = reader.ReadData(type, datum, 1);
    MgErr failure;
    (void)input.GetDataPointer(0, failure);  // called only to get the buffer's own error
    // An error of the buffer comes first, because running out of bytes may cause further errors in
    // the reader.
    failure = failure ? kFlattenedDataErr : reader.GetError();
    if (err)
        *err = failure;
    if (!failure)
        return read;
    EmptyDatum(type, datum);
    // One more than the length can't be a real count, so callers can detect the failure without
    // `err`.
    return length + 1;
}
