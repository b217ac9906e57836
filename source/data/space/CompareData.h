// Compares two data of the same type.
#pragma once
#include "types/core/descriptors/TDR.h"

// Returns a negative number, 0 or a positive number. With `flat`, data without handles may be compared as bytes, which
// is faster but gives another order. With crossContext, instances of equal classes from different contexts count as
// instances of one class.
int32_t CompareDataTDR(const TDR& type, const void* a, const void* b, Bool32 crossContext = 0, Bool32 flat = 0);
// Returns whether the data is equal; faster than asking for the order.
inline bool IsEqualData(const TDR& type, const void* a, const void* b) { return CompareDataTDR(type, a, b, 0, 1) == 0; }
