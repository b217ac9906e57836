// How many bits a value has, for data that are packed bit by bit.
#pragma once
#include "types/core/descriptors/TDR.h"

// Of arrays those that the type declares; 0 for what has any size. Kinds that cannot be packed are reported, and 0.
int32_t BitAccurateDataSize(const TDR& type);
