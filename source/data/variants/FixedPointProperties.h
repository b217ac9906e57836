// What a number's type says about its values, as properties that programs read and set: clusters of BuiltInTDs.h, or
// single fields of these.
#pragma once
#include "types/core/CompilerTargetInfo.h"
#include "types/kinds/numbers/TDFixedPoint.h"

enum FixedPointProperty : int32_t {  // programs hold these numbers
    kFXPRepBits = 0,   // GetPropFixedPointRepBitsTD
    kFXPSigned = 1,
    kFXPWordLength = 2,
    kFXPIntegerWordLength = 3,
    kFXPRepRange = 4,  // GetPropFixedPointRepRangeTD
    kFXPMin = 5,
    kFXPMax = 6,
    kFXPDelta = 7,
    kFXPActualRange = 8,  // this and the next three: what the format holds, not what is declared
    kFXPActualMin = 9,
    kFXPActualMax = 10,
    kFXPActualDelta = 11,
    kFXPOverflowStatus = 12,
};

// Of any number. kArgErr, reported: an unknown property, or data of another type, which stay as they were.
MgErr TDGetProperties(const TDRNumeric& td, FixedPointProperty id, const TDR& propertyTD, void* property);

// Gets the property, or sets it within what the target can compute with. kArgErr: as above; to set, also without a target, for
// lengths and ranges that it does not have, and for what the format holds. The type stays as it was then.
MgErr SetFixedPointProperties(TDWFixedPoint& td, FixedPointProperty id, bool get, const TDR& propertyTD, void* property,
                              OrNull<const ICompilerTargetInfo*> target);  // null: only to get
