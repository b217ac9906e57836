// Checks of types that may contain classes.
#pragma once
#include "types/core/descriptors/TDR.h"

enum ClassContent : int32_t { kHoldsNoClasses = 0, kMayHoldClasses = 1, kHoldsClasses = 2 };  // may hold: the type contains a variant

ClassContent TDRMayContainUDClassData(const TDR& typeOrNone, OrNull<MgErr*> err);  // *err is always kNoErr
// Returns kNotResolvedErr or kBadClassErr for the first class in the type that can't be used.
MgErr TDRContainsUnresolvedForDiagUDClass(const TDR& type);
