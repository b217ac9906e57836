// What compiled code does with several signals: arrays of float64 waveforms, one for each.
#pragma once
#include "core/Types.h"

// Appends copies of the signals in from; with replace, they take the place of what was there. The first failure ends it:
// what had been copied stays.
MgErr MergeSignalsRT(UHandle* from, UHandle* to, Bool32 replace);
// A copy of the signal with that index, or an empty array.
MgErr SplitSignalsRT(UHandle* from, UHandle* to, int32_t index);  // an index outside gives an empty array
