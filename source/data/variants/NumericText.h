// Converts numbers of any type to text in a display format (text/numbers/KCode.h), and back.
#pragma once
#include "text/numbers/KCode.h"
#include "types/kinds/numbers/TDNumeric.h"
#include <string>

// Returns the length of the text. size must include one byte for the terminator; text that doesn't fit is cut.
int32_t TDToText(const TDRNumeric& td, const void* value, KCode kCode, char* text, int32_t size, uint8_t decimalPoint);
std::string TDToText(const TDRNumeric& td, const void* value, KCode kCode, uint8_t decimalPoint);  // never cuts the text
// Returns whether the whole text was one number; the value may be stored even if it wasn't. For fixed-point types,
// *endOfFixedPoint receives the address after the number, unless the pointer is null.
bool TDFromText(const TDRNumeric& td, const uint8_t* text, int32_t length, void* value, KCode kCode, uint8_t decimalPoint,
                OrNull<const uint8_t**> endOfFixedPoint = nullptr);
