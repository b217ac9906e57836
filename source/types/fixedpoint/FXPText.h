// Fixed-point numbers as text. Decimal text is computed exactly and then rounded half to even.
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
// `precisionOrAll` is the number of digits after the separator; a negative number shows all digits. Only kFXPPlain
// shows zeros at the end.
std::string FXPToDecimalText(const FXP& value, int32_t precisionOrAll, FXPNotation notation, char separator = '.');
// Shows the bits of the word, with the binary point at its place. If `separatorOrNone` is 0, the point is not shown.
std::string FXPToBinaryText(const FXP& value, char separatorOrNone);
// Shows the word, followed by "x2^" and the exponent of its lowest bit.
std::string FXPToOctalText(const FXP& value);
std::string FXPToHexText(const FXP& value);

// Reading stops at the first character that is not part of the number; *used is the length read. Of numbers with
// thousands of digits only a part is read.
// FXPFromDecimalText rounds to `fractionBitsOrAuto` bits after the point, or to that many significant bits if the
// value is below 1. If `fractionBitsOrAuto` is negative, the number of bits follows from the number of digits.
FXP FXPFromDecimalText(std::string_view text, int32_t fractionBitsOrAuto, size_t* used);
// `bitsPerDigit` is 1, 3 or 4.
FXP FXPFromRadixText(std::string_view text, int32_t bitsPerDigit, bool isSigned, size_t* used);
