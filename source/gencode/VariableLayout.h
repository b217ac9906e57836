// How a variable's values lie in memory, for the buffers that hold them.
#pragma once
#include "types/core/descriptors/TDR.h"

// Both store the bytes of one element in *elementSize. For an analog waveform these are start and interval, and
// *valueSizeInOut is that of one of its values; for others it stays as it is. Null as target means the one we run on.

// The bytes in front of the elements: 0 for what is neither array nor string.
int32_t ComputeVariableDataLayout(const TDR& type, uint32_t* elementSize, uint32_t* valueSizeInOut, OrNull<ITargetPlatformAlignment*> target);
// 0, and nothing stored, for other data that hold handles.
int32_t ComputeScalarDataSizes(const TDR& type, uint32_t* elementSize, uint32_t* valueSizeInOut, OrNull<ITargetPlatformAlignment*> target);
