// What a flattened array or string starts with.
#pragma once
#include "types/core/descriptors/TDR.h"

uint32_t BytesOfLeadingSizes(const TDR& type);  // 0 for other types
