// Functions of compiled code for several signals, which are arrays of float64 waveforms with one waveform for each
// signal.
#pragma once
#include "core/Types.h"

// Appends copies of the signals in `from`. With `replace`, they replace the signals in `to`. Stops at the first error;
// signals already copied remain.
MgErr MergeSignalsRT(UHandle* from, UHandle* to, Bool32 replace);
// Copies the signal with that index. An index outside the array gives an empty array.
MgErr SplitSignalsRT(UHandle* from, UHandle* to, int32_t index);
