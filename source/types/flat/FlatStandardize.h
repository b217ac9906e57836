// Converts flat type descriptors between the forms in memory and in transfer. Numbers are big-endian in both; only a
// few words of refnums differ.
#pragma once
#include "types/flat/FlatWalk.h"

// Changes the record in place. Call with `toStandard` true before sending it and false before reading it. `version`
// is the version of the data. Returns kFlattenedDataErr if the record is damaged; some parts may have been changed by
// then.
[[nodiscard]] MgErr TDStandardize(uint8_t* flat, uint32_t size, Bool32 toStandard, uint32_t version = gJQAPIVersion);
