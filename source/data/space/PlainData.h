// Flattens data that consists only of numbers, without a stream. Programs do this millions of times with single
// values and records.
#pragma once
#include "text/streams/Endianizer.h"
#include "types/core/descriptors/TDR.h"

// Returns the flattened size. Returns 0 if the type contains more than numbers, or if the version and order need a
// stream.
uint32_t PlainFlatSize(const TDR& typeOrNone, uint32_t version, const Endianizer* order);
// Call only if PlainFlatSize doesn't return 0; `flat` must have room for that many bytes.
void FlattenPlain(const TDR& plainType, const void* datum, uint8_t* flat, const Endianizer* order);
// Returns the number of bytes read. Returns 0 and does nothing if the data needs a stream or there are too few bytes.
uint32_t UnflattenPlain(const TDR& typeOrNone, const uint8_t* flat, uint32_t length, void* datum, uint32_t version, const Endianizer* order);
