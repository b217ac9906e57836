// Numbers of any type as text in a display format (text/numbers/KCode.h), and back.
#pragma once
#include "text/numbers/KCode.h"
#include "types/kinds/numbers/TDNumeric.h"
#include <string>

// The length of the text. A terminator follows, so size counts one byte more; text that doesn't fit is cut.
int32_t TDToText(const TDRNumeric& td, const void* value, KCode kCode, char* text, int32_t size, uint8_t decimalPoint);
std::string TDToText(const TDRNumeric& td, const void* value, KCode kCode, uint8_t decimalPoint);  // never cut
// Whether all of the text was one number; the value may have been stored all the same. End, unless null, becomes the place
// behind the number: only for fixed-point types.
bool TDFromText(const TDRNumeric& td, const uint8_t* text, int32_t length, void* value, KCode kCode, uint8_t decimalPoint,
                OrNull<const uint8_t**> endOfFixedPoint = nullptr);
