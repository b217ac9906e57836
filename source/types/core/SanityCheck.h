// Looks for what no sound type has: missing parts, sizes and numbers out of range. For those who hunt a fault; it changes nothing.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDR.h"

enum TypeFault : uint32_t {
    kBadSize = 0x1,          // or count, or the name of a class
    kUnknownIdentity = 0x2,  // or unit; or a type where the identity has none
    kBadObjectClass = 0x4,
    kBadDimension = 0x80,    // fixed or 0 where it may not be; also repeat counts and units
    kLostLabel = 0x4000,
    kBadExtDataKind = 0x20000,
    kMissingPart = 0x100000,  // or parts that do not agree
};
// The faults of the type and all inside it; 0 without the setting TDSanityChecking.
OUTSIDE_API uint32_t TDSanityCheck(const TDR& td);
