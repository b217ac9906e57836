// Complex numbers at the start of a text: "1 + 2.5i", "3i".
#pragma once
#include <cstdint>

// With the blanks before it; 0: there is none.
int32_t MeasureComplexToken(const uint8_t* text, int32_t length, uint8_t decimalPoint);
// The length read. Without a complex number it is a real one that counts; 0: none either, and the value stays.
int32_t ReadComplex(const uint8_t* text, int32_t length, int32_t numType, void* value, uint8_t decimalPoint);
