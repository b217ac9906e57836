// Sizes in flattened data.
#pragma once
#include "text/streams/Endianizer.h"
#include "types/core/descriptors/TDR.h"

uint32_t BytesOfLeadingSizes(const TDR& type);  // size of the length words at the start of an array or string; 0 for other types
bool HasFixedSize(const TDR& type);  // returns whether all data of the type has the same flattened size
int32_t FlatSizeOfDefault(const TDR& type, uint32_t version, const Endianizer* order);  // flattened size of the default value
