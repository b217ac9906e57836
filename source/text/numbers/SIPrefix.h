// SI prefixes behind numbers, such as the k in "1.5k".
#pragma once
#include <cstdint>

// Index 0 stands for no prefix, 1 to 20 for the prefixes that are recognised when numbers are read.
int32_t SIPrefixExponent(int32_t index);     // returns the power of ten; index must be 0 to 20
const char* SIPrefixText(int32_t exponent);  // null if no prefix stands for this power of ten

// Returns the index of the prefix at the cursor and moves the cursor behind it, or returns -1 if
// there is none. The prefix must be followed by a blank or the end of the text.
int32_t MatchSIPrefix(const uint8_t** cursor, const uint8_t* end);
// Returns the end of a number that is directly followed by a prefix, or null.
const uint8_t* FindPrefixedEnd(const uint8_t* text, int32_t length, uint8_t decimalPoint);

// Changes "1.5 k" to "1.5e+3" and returns the length. Returns 0 if the text isn't a number with a
// prefix, or if size is less than length + 4.
int32_t PrefixToExponent(const void* text, int32_t length, char* to, int32_t size, uint8_t decimalPoint);
// Does the same for both parts of a complex number, and writes a terminator. size must be at least
// length + 11.
int32_t ComplexPrefixToExponent(const void* text, int32_t length, char* to, int32_t size, uint8_t decimalPoint);
