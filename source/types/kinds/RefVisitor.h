// Finds the refnums inside data of any type: also those in clusters and arrays.
#pragma once
#include "types/core/descriptors/TDR.h"
#include <functional>

// May put another number there. An error ends the walk, and is its result.
using RefVisitor = std::function<MgErr(const TDR& type, uint32_t* ref)>;

enum RefsInVariants { kNotInVariants, kAlsoInVariants };

MgErr VisitAllRefs(const TDR& typeOrNone, OrNull<void*> data, const RefVisitor& visit, RefsInVariants also = kNotInVariants);  // but 0
MgErr VisitAllObjRefs(const TDR& typeOrNone, OrNull<void*> data, const RefVisitor& visit, RefsInVariants also = kNotInVariants);  // only those of the application's objects
