// One datum to and from plain memory in its flattened form.
#pragma once
#include "text/streams/Endianizer.h"
#include "types/core/descriptors/TDR.h"
#include "types/core/variants/JQDataReader.h"

class IRefnumExchange;
class RoomForData;

// Big-endian. The caller has made room for FlatSizeTDR bytes. The address behind the last one; after an error, which is
// reported, as far as it came. Refnums: with those who get them; null: nobody else does.
uint8_t* FlattenDataToBuffer(void* buffer, const TDR& type, OrNull<const void*> datum, uint32_t version, OrNull<IRefnumExchange*> refnums = nullptr);
// The bytes read. After a failure length + 1, with the error in *err unless that is null: the datum is then empty.
// kFlattenedDataErr: there are too few bytes. Options are for the readers of the kinds. Room: of all data that come with these. Refnums:
// with those who sent them; null: they are this engine's.
uint32_t UnflattenDataFromBuffer(const void* bytes, uint32_t length, const TDR& type, OrNull<void*> datum, OrNull<const JQContext*> context,
                                 OrNull<MgErr*> err, uint32_t version, const Endianizer* order, int32_t options,
                                 OrNull<RoomForData*> room = nullptr, OrNull<IRefnumExchange*> refnums = nullptr);
// The same, for who knows already that UnflattenPlain doesn't read them.
uint32_t UnflattenByStream(OrNull<const void*> bytes, uint32_t length, const TDR& type, OrNull<void*> datum, OrNull<const JQContext*> context,
                           OrNull<MgErr*> err, uint32_t version, const Endianizer* order, int32_t options, OrNull<RoomForData*> room = nullptr,
                           OrNull<IRefnumExchange*> refnums = nullptr);
