// Fixed-point numbers as text. Decimal output is exact before it is rounded, half to even.
#pragma once
#include "types/fixedpoint/FXP.h"
#include <string>
#include <string_view>

enum FXPNotation : int32_t {
    kFXPPlain = 0,        // 1234.50
    kFXPScientific = 1,   // 1.23E+3
    kFXPEngineering = 2,  // 12.3E+3
    kFXPPrefix = 3,       // 12.3k
};
// Precision counts the digits behind the separator; below 0 all are shown. Only the plain notation shows zeros at the end.
std::string FXPToDecimalText(const FXP& value, int32_t precisionOrAll, FXPNotation notation, char separator = '.');
std::string FXPToBinaryText(const FXP& value, char separatorOrNone);  // the word as it is, shifted to its place; separator 0: none
std::string FXPToOctalText(const FXP& value);                   // the word as it is, then "x2^" and its last bit's exponent
std::string FXPToHexText(const FXP& value);

// Read as much as fits; *used is its length. Numbers of thousands of digits are read in part.
// Rounds to so many bits behind the point, or significant bits below 1; below 0: as many as the digits tell apart.
FXP FXPFromDecimalText(std::string_view text, int32_t fractionBitsOrAuto, size_t* used);
FXP FXPFromRadixText(std::string_view text, int32_t bitsPerDigit, bool isSigned, size_t* used);  // 1, 3 or 4 bits
