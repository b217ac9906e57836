// Little-endian records, each with a 16-bit header: three bits for its kind, 13 for its tag. Flattened type
// descriptions carry their optional items this way. The data comes from files and peers, so every operation
// takes its end, and gives null for records that are broken or run past it.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include <cstdint>

uint32_t MdtRecordSize(const uint8_t* record, const uint8_t* end);  // in bytes; 0: broken
// The place behind the record; the header found there goes to header, which may be null, and is 0 at the end.
const uint8_t* MdtNextRecord(const uint8_t* record, const uint8_t* end, OrNull<uint16_t*> header);

// The first record of kind 0 in a block, which begins with its 32-bit length.
OUTSIDE_API const uint8_t* MdtSkipTaggedRecords(const uint8_t* block, const uint8_t* end);
// The record with this tag in front of the first one of kind 0; null: none. The payload begins behind its header.
const uint8_t* MdtFindTaggedRecord(OrNull<const uint8_t*> records, const uint8_t* end, uint32_t tag);
OUTSIDE_API const uint8_t* MdtFindTaggedPayload(OrNull<const uint8_t*> records, const uint8_t* end, uint32_t tag);

// Storage for so many bytes, which grows from 8 by doubling, in units of 8 bytes.
OUTSIDE_API uint32_t MdtUnitCount(uint32_t size);
