// Data of nothing but numbers, flattened without a stream. Programs do that with single values and records a million times.
#pragma once
#include "text/streams/Endianizer.h"
#include "types/core/descriptors/TDR.h"

// 0: the type holds more than numbers, or there is no short way for that version and order.
uint32_t PlainFlatSize(const TDR& typeOrNone, uint32_t version, const Endianizer* order);
// Only where that gives a size, and with so many bytes.
void FlattenPlain(const TDR& plainType, const void* datum, uint8_t* flat, const Endianizer* order);
// The bytes read. 0, and nothing happens: there is no short way, or there are too few bytes.
uint32_t UnflattenPlain(const TDR& typeOrNone, const uint8_t* flat, uint32_t length, void* datum, uint32_t version, const Endianizer* order);
