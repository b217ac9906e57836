// Measures and visits a datum with everything that it refers to.
#pragma once
#include "types/core/descriptors/TDR.h"

// Counts blocks of memory in handles, and the size of the datum and all its blocks in bytes. Either output may be
// null.
void CompleteDataSize(const void* datum, int32_t size, const TDR& type, OrNull<int32_t*> handles, OrNull<int32_t*> bytes);

// Called for each datum inside another datum, before or after the data that it contains.
using DataVisitProc = void (*)(void* context, void* datum, const TDR& type);
// Visits all data from `start` to `end`; data beyond the end isn't visited. Returns the number of handles found.
int32_t DSVisitProc(DataVisitProc visit, bool postOrder, OrNull<void*> argument, const TDR& type, void* start, void* end);

// Returns whether the datum has the value that data of its type has if the type declares no default value: zero or
// empty.
int32_t IsDefaultDefaultValue(const TDR& type, OrNull<const void*> datum);
