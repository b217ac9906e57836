// The size of values in bits, for data that are packed bit by bit.
#pragma once
#include "types/core/descriptors/TDR.h"

// The size of an array is that of its declared dimensions. Types of variable size return 0. Kinds that can't be
// packed also return 0, and are reported.
int32_t BitAccurateDataSize(const TDR& type);
