// Checks types for faults that a sound type can't have, such as missing parts and numbers out of range. Used to find
// bugs; it changes nothing.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDR.h"

enum TypeFault : uint32_t {
    kBadSize = 0x1,          // a size, a count or the name of a class is wrong
    kUnknownIdentity = 0x2,  // an unknown OM id or unit, or a type inside an OM id that can't have one
    kBadObjectClass = 0x4,
    kBadDimension = 0x80,    // a size that is fixed or 0 where that isn't allowed; also wrong repeat counts and unit exponents
    kLostLabel = 0x4000,
    kBadExtDataKind = 0x20000,
    kMissingPart = 0x100000,  // a part is missing, or parts contradict each other
};
// Returns the faults of the type and of all types inside it. Always returns 0 unless the setting TDSanityChecking is
// on.
CPP_API uint32_t TDSanityCheck(const TDR& td);
