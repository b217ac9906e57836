// Flat type descriptors as they travel. Numbers are big-endian there, too; what changes are a few words of refnums.
#pragma once
#include "types/flat/FlatWalk.h"

// Changes the record in place: toStandard before it is sent, the other way before it is read. version is the data's.
// kFlattenedDataErr: a damaged record, of which some parts may have been changed.
[[nodiscard]] MgErr TDStandardize(uint8_t* flat, uint32_t size, Bool32 toStandard, uint32_t version = gJQAPIVersion);
