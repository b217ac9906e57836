// Computes the memory layout of a variable's values, for buffers that hold them.
#pragma once
#include "types/core/descriptors/TDR.h"

// Both functions store the size of one element in *elementSize. For an analog waveform, this is the size of
// its start time and interval, and *valueSizeInOut receives the size of one sample; for other types
// *valueSizeInOut is unchanged. A null target means the machine that the engine runs on.

// Returns the number of bytes before the first element: 0 if the type is neither an array nor a string.
int32_t ComputeVariableDataLayout(const TDR& type, uint32_t* elementSize, uint32_t* valueSizeInOut, OrNull<ITargetPlatformAlignment*> target);
// Returns 1, or 0 without storing anything if the type contains handles and isn't an analog waveform.
int32_t ComputeScalarDataSizes(const TDR& type, uint32_t* elementSize, uint32_t* valueSizeInOut, OrNull<ITargetPlatformAlignment*> target);
