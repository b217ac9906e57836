// Converts numbers to text of a minimum width, for compiled program code. Values are passed by address, with the type codes
// of NumericSupport.h. Results are stored in a handle variable, which may hold null.
#pragma once
#include "text/numbers/KCode.h"
#include "text/numbers/NumericSupport.h"
#include "types/core/DSTM.h"

// Pads the text on the left.
[[nodiscard]] MgErr PadLeftToLStr(int32_t width, LStrHandle* output, int32_t length, const char* text, char pad);

// Writes an integer in base 2, 8, 10 or 16. Base 10 has a sign and is padded with blanks, the others with zeros. `value`
// points to 8 bytes for iQ and uQ, and to 4 bytes for all smaller types.
MgErr RTMakeIntStr(int32_t width, IntegerNumType numType, const void* value, LStrHandle* output, int32_t base, Bool32 isSigned);
// `precision` is the number of digits after the decimal point. With localDecimal, the decimal point is the system's, else a
// dot.
MgErr RTMakeExpStr(int32_t width, int32_t precision, Bool32 localDecimal, LStrHandle* output, NumType numType, OrNull<const void*> value);
MgErr RTMakeFraStr(int32_t width, int32_t precision, Bool32 localDecimal, LStrHandle* output, NumType numType, OrNull<const void*> value);
MgErr RTMakeEngStr(int32_t width, int32_t precision, Bool32 localDecimal, LStrHandle* output, NumType numType, OrNull<const void*> value);

// Writes a number of any type, including fixed-point, in a display format (text/numbers/KCode.h). Returns kArgErr if the
// type isn't a number.
MgErr RTMakeStrTDR(const DSTM* typeMap, int32_t numberTypeIndex, const void* value, int32_t width, KCode kCode, Bool32 localDecimal,
                   LStrHandle* output);
// Reads a number at *offsetInOut, and moves the offset past it. If there is no number, the value is 0 and the offset is
// unchanged.
MgErr RTStrToNumTDR(OrNull<int32_t*> offsetInOut, OrNull<LStrHandle> text, KCode kCode, Bool32 localDecimal, const DSTM* typeMap,
                    int32_t numberTypeIndex, void* output);
