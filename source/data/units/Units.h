// Physical units as text, such as "km/h", "kg m/s^2" and "degF".
//
// A value v in a unit equals (v + offset) * factor in the base units. The exponents of the base units are numbered:
// -9 to -1 for the user's own units, written $9 to $1, and 0 to 8 for the SI units.
#pragma once
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <array>
#include <string>

struct UnitConversion {
    double offset = 0;
    double factor = 1;
    std::array<int32_t, 19> exponents{};  // of the base units, starting with number -9

    friend bool operator==(const UnitConversion&, const UnitConversion&) = default;
};

enum UnitError : int32_t {
    kUnitOk = 0,
    kUnitOffsetErr = 1,  // a unit with an offset has an exponent
    kUnitNumberErr,
    kUnitEndErr,  // the text ends although something has to follow
    kUnitExponentErr,
    kUnitUnknownErr,   // unknown unit, or a prefix that the unit can't have
    kUnitUserErr,      // $ without a digit from 1 to 9
    kUnitOperatorErr,  // a number or operator in the wrong place
};

constexpr int32_t kNoUnitPrefix = 100;

// Parses the whole text. Returns 0 or a UnitError; the cursor is then at the error. With allowNumbers the text may
// contain calculations, as in "- 32 * 5 / 9 degC". *prefixPower, unless null, receives the power of ten of the first
// unit's prefix, or kNoUnitPrefix if that prefix can't be replaced.
int32_t ParseUnitString(const char** cursorInOut, UnitConversion* conversion, bool allowNumbers, OrNull<int32_t*> prefixPower);

// Returns whether the text is a valid unit for numbers of this type.
bool UnitStringToFactorOffset(const char* unitOrNone, double* offset, double* factor, const TDR& type, OrNull<int32_t*> prefixPower);

std::string UnitsToString(const TDR& type);  // returns an empty text unless the type is a number with units

// Replaces the prefix of the unit by the one for another power of ten. There are SI prefixes for 0, 1, 2, 3, then 6
// to 24 in steps of 3, and for the same negative powers. Returns 0, 1 if the unit can't have a prefix, or
// kNotSupportedErr if kg would need a prefix that doesn't exist.
int32_t SetUnitPrefix(std::string* unitInOut, int32_t power);
