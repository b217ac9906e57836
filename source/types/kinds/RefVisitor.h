// Finds the refnums in data of any type, including those in clusters and arrays.
#pragma once
#include "types/core/descriptors/TDR.h"
#include <functional>

// Called for each refnum. It may change the number in *ref. An error ends the search and becomes its result.
using RefVisitor = std::function<MgErr(const TDR& type, uint32_t* ref)>;

enum RefsInVariants { kNotInVariants, kAlsoInVariants };

// Skips refnums that are 0.
MgErr VisitAllRefs(const TDR& typeOrNone, OrNull<void*> data, const RefVisitor& visit, RefsInVariants also = kNotInVariants);
// Visits only refnums of the application's own objects.
MgErr VisitAllObjRefs(const TDR& typeOrNone, OrNull<void*> data, const RefVisitor& visit, RefsInVariants also = kNotInVariants);
