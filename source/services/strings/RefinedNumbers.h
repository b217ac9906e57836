// Formats numbers with a given count of significant digits, or without trailing zeros in the fraction.
#pragma once
#include "text/numbers/KCode.h"
#include "text/numbers/NumericSupport.h"
#include <cstdint>
#include <string>

// Works like NumToTextEx with a k-code for real numbers. With significantDigits, the number is rounded to `precision`
// digits (1 to 63) in all: with 2, 1234 becomes 1200. Without it, `precision` isn't used. *exponentInOut may be
// kNoSIPrefix.
std::string FormatNumberRefined(const void* value, NumType numType, KCode kCode, int32_t precision, bool significantDigits,
                                bool trimZeros, uint8_t decimalPoint, OrNull<int32_t*> exponentInOut);
