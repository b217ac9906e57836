// SI prefixes behind numbers, such as the k of "1.5k".
#pragma once
#include <cstdint>

// 0 is no prefix, 1 to 20 are those that numbers are read with.
int32_t SIPrefixExponent(int32_t index);      // the power of ten. index: 0 to 20
const char* SIPrefixText(int32_t exponent);   // null when no prefix stands for this power of ten

// The index of the prefix that stands at the cursor, which moves behind it; -1: none.
// Only the end of the text or a blank may follow a prefix.
int32_t MatchSIPrefix(const uint8_t** cursor, const uint8_t* end);
// The end of a number that has a prefix directly behind it, or null.
const uint8_t* FindPrefixedEnd(const uint8_t* text, int32_t length, uint8_t decimalPoint);

// "1.5 k" becomes "1.5e+3". The length; 0: no number with a prefix, or to has less than length + 4 bytes.
int32_t PrefixToExponent(const void* text, int32_t length, char* to, int32_t size, uint8_t decimalPoint);  // size: from length + 4
// The same for the parts of a complex number. A terminator follows.
int32_t ComplexPrefixToExponent(const void* text, int32_t length, char* to, int32_t size, uint8_t decimalPoint);  // size: from length + 11
