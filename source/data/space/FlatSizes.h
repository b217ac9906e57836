// Sizes in flattened data.
#pragma once
#include "text/streams/Endianizer.h"
#include "types/core/descriptors/TDR.h"

uint32_t BytesOfLeadingSizes(const TDR& type);  // what an array or string starts with; 0 for other types
bool HasFixedSize(const TDR& type);  // all data take equally many bytes
int32_t FlatSizeOfDefault(const TDR& type, uint32_t version, const Endianizer* order);  // of a datum that nobody has set
