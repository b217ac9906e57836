// Numbers that a description defines itself: enumerations, those with a unit of measurement, and fixed-point ones.
#pragma once
#include "unitfile/DatumTypes.h"

// These throw std::runtime_error.
DatumType EnumType(const std::string& name, const DatumType& number, const std::vector<std::string>& items);
DatumType QuantityType(const std::string& name, const DatumType& number, const std::string& unit);  // values are in base units
DatumType FixedPointType(const std::string& name, bool isSigned, int32_t wordLength, int32_t integerWordLength, bool tellsOverflow);

// Of those that are no plain numbers in C, or are described by more than one: items, "1.5 -2" for a complex one, "0.25" for a fixed-point one.
bool HasOwnForm(const DatumType& type);
std::string FlatNumber(const DatumType& type, const std::string& text);
