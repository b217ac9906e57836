// The order of two data of one type.
#pragma once
#include "types/core/descriptors/TDR.h"

// Negative, 0 or positive. Flat: data without handles may be compared as bytes, which is faster and orders them
// differently. CrossContext: instances of equal classes from different contexts count as of one class.
int32_t CompareDataTDR(const TDR& type, const void* a, const void* b, int32_t crossContext, int32_t flat);
