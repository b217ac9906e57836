// Physical units as text, such as "km/h", "kg m/s^2" and "degF".
//
// A value v in a unit is (v + offset) * factor in the base units, which the exponents of a type's units attribute count:
// -9 to -1 are the user's own, written $9 to $1, 0 to 8 are those of the SI.
#pragma once
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <array>
#include <string>

struct UnitConversion {
    double offset = 0;
    double factor = 1;
    std::array<int32_t, 19> exponents{};  // of the base units from -9 on

    friend bool operator==(const UnitConversion&, const UnitConversion&) = default;
};

enum UnitError : int32_t {
    kUnitOk = 0,
    kUnitOffsetErr = 1,  // a unit with an offset has an exponent
    kUnitNumberErr,
    kUnitEndErr,  // the text ends where something has to follow
    kUnitExponentErr,
    kUnitUnknownErr,   // also a prefix that doesn't go with it
    kUnitUserErr,      // $ without a digit from 1 to 9
    kUnitOperatorErr,  // a number or operator where there may be none
};

constexpr int32_t kNoUnitPrefix = 100;

// The whole text; 0 or a UnitError, with the cursor on what is wrong. With allowNumbers it may compute, as in "- 32 * 5 / 9 degC".
// *prefixPower, unless null, becomes the power of ten of the first unit's prefix when that could be exchanged, else kNoUnitPrefix.
int32_t ParseUnitString(const char** cursorInOut, UnitConversion* conversion, bool allowNumbers, OrNull<int32_t*> prefixPower);

// Whether the text is a unit for numbers of this type.
bool UnitStringToFactorOffset(const char* unitOrNone, double* offset, double* factor, const TDR& type, OrNull<int32_t*> prefixPower);

std::string UnitsToString(const TDR& type);  // of a number with units; else empty

// The same unit with the prefix for another power of ten. 0; 1: it can have none; kNotSupportedErr: kg would need one that
// doesn't exist.
// power of ten, for which there is an SI prefix: 0, 1, 2, 3, 6 to 24 in steps of 3, and the same below 0.
int32_t SetUnitPrefix(std::string* unitInOut, int32_t power);
