// Text into numbers of every type.
//
// A cursor is moved behind what was read, and stays when there was no number. Lengths bound the reading. Text is
// read as far as it goes: what follows the number is the caller's business, except where a function says "whole".
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include "text/numbers/KCode.h"
#include "text/numbers/NumericSupport.h"
#include "text/numbers/SIPrefix.h"

class ByteStream;
class ByteStreamIterator;

extern "C" {
// -- Integers
// Blanks, one sign (not in the UInt forms), then digits; above base 10 letters of either case are digits.
// Without any digit, and for a base that isn't 2 to 36, the result is 0. In other bases than 10 a signed type is read as the unsigned one of its size.
// What is too large gives the largest value (with a minus the smallest); 8 and 16 bits are pinned to their range.
int32_t StrToInt32Core(const uint8_t** cursor, int32_t length, NumType numType, AnyRadix base);
uint32_t StrToUInt32Core(const uint8_t** cursor, int32_t length, NumType numType, AnyRadix base);
int64_t StrToInt64Core(const uint8_t** cursor, int32_t length, NumType numType, AnyRadix base);
uint64_t StrToUInt64Core(const uint8_t** cursor, int32_t length, NumType numType, AnyRadix base);
int32_t StreamToInt32Core(ByteStreamIterator& cursor, int32_t length, NumTypeWord numType, AnyRadix base);
uint32_t StreamToUInt32Core(ByteStreamIterator& cursor, int32_t length, NumTypeWord numType, AnyRadix base);
int64_t StreamToInt64Core(ByteStreamIterator& cursor, int32_t length, NumType numType, AnyRadix base);
uint64_t StreamToUInt64Core(ByteStreamIterator& cursor, int32_t length, NumType numType, AnyRadix base);

int32_t DecStrToNum(const uint8_t** cursor, int32_t length, NumType numType);
uint32_t UDecStrToNum(const uint8_t** cursor, int32_t length, NumType numType);
int32_t HexStrToNum(const uint8_t** cursor, int32_t length, NumType numType);
int32_t OctStrToNum(const uint8_t** cursor, int32_t length, NumType numType);
OUTSIDE_API int32_t BinStrToNum(const uint8_t** cursor, int32_t length, NumType numType);
// With 32 bits for all but the 64-bit types.
int64_t StrToNum64(const uint8_t** cursor, int32_t length, NumType numType, AnyRadix base, Bool32 isUnsigned);
int64_t RTStrToNum64(const uint8_t** cursor, int32_t length, NumType numType, AnyRadix base, Bool32 isUnsigned,
                     int64_t* value);
// err, which may be null, always becomes 0. The stream is left behind the digits.
OUTSIDE_API int32_t CStrToNum32(const void* text, int32_t length, NumTypeWord numType, OrNull<MgErr*> err, AnyRadix base, Bool32 isUnsigned);
OUTSIDE_API int64_t CStrToNum64(const void* text, int32_t length, NumType numType, OrNull<MgErr*> err, AnyRadix base, Bool32 isUnsigned);
int32_t StreamToInt32(ByteStream& stream, int32_t length, NumTypeWord numType, OrNull<MgErr*> err, AnyRadix base,
                      Bool32 isUnsigned);
int64_t StreamToInt64(ByteStream& stream, int32_t length, NumType numType, OrNull<MgErr*> err, AnyRadix base,
                      Bool32 isUnsigned);

// -- Real numbers: a sign, digits, a decimal point and an exponent, "inf" or "nan", with blanks between them
// The end of the number at the start of the text; the text itself when there is none.
OUTSIDE_API const uint8_t* ScanNumberSyntax(const void* text, int32_t length, uint8_t decimalPoint);
// Its length. The stream stays. *negative, which may be null, tells the sign.
int32_t ScanNumberSyntaxInStream(ByteStream& stream, int32_t length, uint8_t decimalPoint, OrNull<Bool32*> negative);
double TextToFloat64(const void* text, int32_t length, uint8_t decimalPoint);

// With SI prefixes allowed "1.5k" is 1500; the prefix must end the text or stand before a blank.
double SciTextToFloat64(const uint8_t** cursor, int32_t length, uint8_t decimalPoint, Bool32 allowPrefix);
constexpr int32_t kAllowSIPrefix = 0x10000;  // added to a numeric type
void SciStrToNum(const uint8_t** cursor, int32_t length, NumTypeWord typeAndFlags, void* value, uint8_t decimalPoint);
void RTSciStrToNum(const uint8_t** cursor, int32_t length, Bool32 useLocaleDecimalPoint, NumTypeWord typeAndFlags,
                   void* value);
// "1 + 2.5i", "3i" or "2 arg 0.5". Without a second part it is a real number that counts; without any the value stays.
void SciStrToComplex(const uint8_t** cursor, int32_t length, NumTypeWord typeAndFlags, void* value, uint8_t decimalPoint);
// kMemErr: the stream cannot give its bytes, and the value is 0.
OUTSIDE_API MgErr SciStreamToNum(ByteStream& stream, int32_t length, NumTypeWord typeAndFlags, void* value, uint8_t decimalPoint);

// -- Any number in the display format kCode (text/numbers/KCode.h). 1: the whole text, but for blanks, was one number.
// Otherwise 0; the value may have been stored all the same. Complex values are "1+2i", "3i" or "2 arg 0.5".
// An SI prefix may follow the number. value may be null; *kCodeInOut changes when a complex value has a time format.
int32_t NarrowStringToNumCore(OrNull<const void*> text, int32_t length, NumTypeWord numType, OrNull<void*> value, KCode* kCodeInOut,
                              uint8_t decimalPoint);
int32_t TextToNum(OrNull<const void*> text, int32_t length, NumType numType, OrNull<void*> value, KCode kCode);
// mode: 100 reads SI prefixes in every format, any other value in all but hexadecimal.
OUTSIDE_API int32_t TextToNumWithMode(OrNull<const void*> text, int32_t length, NumType numType, OrNull<void*> value, KCode kCode, int32_t mode,
                                      uint8_t decimalPoint);  // mode 100 reads SI prefixes in every format
}
