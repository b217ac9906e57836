// Numbers with a count of significant digits, or without zeros at the end of their fraction.
#pragma once
#include "text/numbers/KCode.h"
#include "text/numbers/NumericSupport.h"
#include <cstdint>
#include <string>

using RealKCode = KCode;  // for real numbers: -63 to 63, or 100 to 162

// As NumToTextEx with a k-code for real numbers. With significantDigits the precision counts all digits of the number, and
// what lies before the decimal point beyond them is 0.
std::string FormatNumberRefined(const void* value, NumType numType, RealKCode kCode, int32_t precision, bool significantDigits,
                                bool trimZeros, uint8_t decimalPoint, OrNull<int32_t*> exponentInOut);  // precision: 1 to 63, read only with significantDigits. exponentInOut: or kNoSIPrefix
