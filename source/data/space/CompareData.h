// The order of two data of one type.
#pragma once
#include "types/core/descriptors/TDR.h"

// Negative, 0 or positive. Flat: data without handles may be compared as bytes, which is faster and orders them
// differently. CrossContext: instances of equal classes from different contexts count as of one class.
int32_t CompareDataTDR(const TDR& type, const void* a, const void* b, Bool32 crossContext = 0, Bool32 flat = 0);
// Whether they are the same, which most callers ask.
inline bool IsEqualData(const TDR& type, const void* a, const void* b) { return CompareDataTDR(type, a, b, 0, 1) == 0; }
