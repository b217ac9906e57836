// What types have to do with classes.
#pragma once
#include "types/core/descriptors/TDR.h"

enum ClassContent : int32_t { kHoldsNoClasses = 0, kMayHoldClasses = 1, kHoldsClasses = 2 };  // 1: in a variant

ClassContent TDRMayContainUDClassData(const TDR& typeOrNone, OrNull<MgErr*> err);  // the error, always none, may be null
// kNotResolvedErr and kBadClassErr: of the first class in it that cannot be used.
MgErr TDRContainsUnresolvedForDiagUDClass(const TDR& type);
