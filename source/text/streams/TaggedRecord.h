// Little-endian records, each with a 16-bit header: 3 bits for the kind and 13 for the tag.
// Flattened type descriptions contain their optional items in this form. The data come from files
// and other machines, so every function takes the end of the data, and returns null for records
// that are damaged or extend beyond it.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include <cstdint>

uint32_t MdtRecordSize(const uint8_t* record, const uint8_t* end);  // size in bytes; 0 if the record is damaged
// Returns the address behind the record. Stores the header of the next record in *header, which may
// be null; at the end it is 0.
const uint8_t* MdtNextRecord(const uint8_t* record, const uint8_t* end, OrNull<uint16_t*> header);

// Returns the first record of kind 0 in a block, which begins with its length in 32 bits.
CPP_API const uint8_t* MdtSkipTaggedRecords(const uint8_t* block, const uint8_t* end);
// Searches the records in front of the first one of kind 0. Returns the record with this tag, or
// null. MdtFindTaggedPayload returns the address behind the record's header.
const uint8_t* MdtFindTaggedRecord(OrNull<const uint8_t*> records, const uint8_t* end, uint32_t tag);
CPP_API const uint8_t* MdtFindTaggedPayload(OrNull<const uint8_t*> records, const uint8_t* end, uint32_t tag);

// Returns the storage for size bytes, in units of 8 bytes. It starts at 8 bytes and grows by
// doubling.
CPP_API uint32_t MdtUnitCount(uint32_t size);
