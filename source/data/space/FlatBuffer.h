// Writes one datum to plain memory in its flattened form, and reads it back.
#pragma once
#include "text/streams/Endianizer.h"
#include "types/core/descriptors/TDR.h"
#include "types/core/variants/JQDataReader.h"

class IRefnumExchange;
class RoomForData;

// Writes the datum in big-endian order. The buffer must have room for FlatSizeTDR bytes. Returns the address after
// the last byte written; errors are reported and end the writing. refnums converts refnums for the receiver of the
// data; null: the data remains in this engine.
uint8_t* FlattenDataToBuffer(void* buffer, const TDR& type, OrNull<const void*> datum, uint32_t version, OrNull<IRefnumExchange*> refnums = nullptr);
// Reads a datum and returns the number of bytes read. After an error it returns length + 1, the datum is empty, and
// *err, unless err is null, receives the error: kFlattenedDataErr for too few bytes. options are passed to the
// readers of the kinds of data. room limits the memory for all data that arrives together. refnums converts refnums
// from the sender; null: the data comes from this engine.
uint32_t UnflattenDataFromBuffer(const void* bytes, uint32_t length, const TDR& type, OrNull<void*> datum, OrNull<const JQContext*> context,
                                 OrNull<MgErr*> err, uint32_t version, const Endianizer* order, int32_t options,
                                 OrNull<RoomForData*> room = nullptr, OrNull<IRefnumExchange*> refnums = nullptr);
// Does what UnflattenDataFromBuffer does, for callers that know that UnflattenPlain can't read the data.
uint32_t UnflattenByStream(OrNull<const void*> bytes, uint32_t length, const TDR& type, OrNull<void*> datum, OrNull<const JQContext*> context,
                           OrNull<MgErr*> err, uint32_t version, const Endianizer* order, int32_t options, OrNull<RoomForData*> room = nullptr,
                           OrNull<IRefnumExchange*> refnums = nullptr);
