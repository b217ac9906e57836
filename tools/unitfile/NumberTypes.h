// Number types defined in a description: enumerations, quantities with a unit of measurement, and fixed-point
// numbers.
#pragma once
#include "unitfile/DatumTypes.h"

// All three throw std::runtime_error.
DatumType EnumType(const std::string& name, const DatumType& number, const std::vector<std::string>& items);
DatumType QuantityType(const std::string& name, const DatumType& number, const std::string& unit);  // the code uses values in base units
DatumType FixedPointType(const std::string& name, bool isSigned, int32_t wordLength, int32_t integerWordLength, bool tellsOverflow);

// HasOwnForm tells whether the type's values need FlatNumber, because they aren't plain numbers in C or have
// their own text form. FlatNumber flattens such a value, for example the name of an enumeration's item, "1.5
// -2" for a complex number, or "0.25" for a fixed-point number.
bool HasOwnForm(const DatumType& type);
std::string FlatNumber(const DatumType& type, const std::string& text);

// Tells the code what the C type of a kept value doesn't say: how many names an enumeration has, -1 for a Boolean, -2 for a type
// that texts don't show, such as a fixed-point number, and 0 for any other.
int32_t CountNames(const DatumType& type);
