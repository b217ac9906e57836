// Numbers as text of a minimum width, as compiled program code makes them. Values come by address under the type codes of
// NumericSupport.h. Results go to a handle variable, which may hold null.
#pragma once
#include "text/numbers/KCode.h"
#include "text/numbers/NumericSupport.h"
#include "types/core/DSTM.h"

// Fills up on the left.
[[nodiscard]] MgErr PadLeftToLStr(int32_t width, LStrHandle* output, int32_t length, const char* text, char pad);

// In base 2, 8, 10 or 16; integers below 64 bits lie in slots of 32. Only base 10 has a sign and is filled up with blanks,
// the others with zeros.
// value: where an integer lies: 8 bytes for iQ and uQ, and 4 for all smaller types.
MgErr RTMakeIntStr(int32_t width, IntegerNumType numType, const void* value, LStrHandle* output, Radix base, Bool32 isSigned);
// With so many digits behind the decimal point, which is the system's or a dot.
MgErr RTMakeExpStr(int32_t width, int32_t precision, Bool32 localDecimal, LStrHandle* output, NumType numType, OrNull<const void*> value);
MgErr RTMakeFraStr(int32_t width, int32_t precision, Bool32 localDecimal, LStrHandle* output, NumType numType, OrNull<const void*> value);
MgErr RTMakeEngStr(int32_t width, int32_t precision, Bool32 localDecimal, LStrHandle* output, NumType numType, OrNull<const void*> value);

// Numbers of any type, also fixed-point ones, in a display format (text/numbers/KCode.h). kArgErr: the type is no number's.
MgErr RTMakeStrTDR(const DSTM* typeMap, int32_t numberTypeIndex, const void* value, int32_t width, KCode kCode, Bool32 localDecimal,
                   LStrHandle* output);
// Reads from *offsetInOut on, which moves behind the number. Without one the value is 0 and the offset stays.
MgErr RTStrToNumTDR(OrNull<int32_t*> offsetInOut, OrNull<LStrHandle> text, KCode kCode, Bool32 localDecimal, const DSTM* typeMap,
                    int32_t numberTypeIndex, void* output);
