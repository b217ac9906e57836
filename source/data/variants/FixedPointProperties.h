// Properties of a number's type, which programs read and set: clusters from BuiltInTDs.h, or single fields of these
// clusters.
#pragma once
#include "types/core/CompilerTargetInfo.h"
#include "types/kinds/numbers/TDFixedPoint.h"

enum FixedPointProperty : int32_t {  // programs use these numbers
    kFXPRepBits = 0,   // GetPropFixedPointRepBitsTD
    kFXPSigned = 1,
    kFXPWordLength = 2,
    kFXPIntegerWordLength = 3,
    kFXPRepRange = 4,  // GetPropFixedPointRepRangeTD
    kFXPMin = 5,
    kFXPMax = 6,
    kFXPDelta = 7,
    kFXPActualRange = 8,  // this and the next three describe the range that the format can hold, not the declared range
    kFXPActualMin = 9,
    kFXPActualMax = 10,
    kFXPActualDelta = 11,
    kFXPOverflowStatus = 12,
};

// Gets a property of any numeric type. For an unknown property or data of another type, it reports the error, returns
// kArgErr and leaves the data unchanged.
MgErr TDGetProperties(const TDRNumeric& td, FixedPointProperty id, const TDR& propertyTD, void* property);

// Gets the property, or sets it within the limits of the target. Returns kArgErr for an unknown property or data of
// another type. When setting, also returns kArgErr if there is no target, for lengths and ranges that the target
// doesn't support, and for properties that describe what the format can hold. The type is then unchanged.
MgErr SetFixedPointProperties(TDWFixedPoint& td, FixedPointProperty id, bool get, const TDR& propertyTD, void* property,
                              OrNull<const ICompilerTargetInfo*> target);  // may be null only when getting
