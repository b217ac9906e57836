// What a datum takes, with all that it refers to.
#pragma once
#include "types/core/descriptors/TDR.h"

// Handles counts blocks of memory, bytes the datum and all blocks. An output may be null.
void CompleteDataSize(const void* datum, int32_t size, const TDR& type, OrNull<int32_t*> handles, OrNull<int32_t*> bytes);

// Called for the data inside a datum, before or after what they hold.
using DataVisitProc = void (*)(void* context, void* datum, const TDR& type);
// The handles met. Data behind the end are not visited.
int32_t DSVisitProc(DataVisitProc visit, bool postOrder, OrNull<void*> argument, const TDR& type, void* start, void* end);

// Whether the datum is what a datum of its type is without a default value of its own: zero, empty.
int32_t IsDefaultDefaultValue(const TDR& type, OrNull<const void*> datum);
