// Converts text to numbers of any type.
//
// Functions that take a cursor move it behind the number, or leave it where it was if there is
// none. They never read more than length bytes. Text behind the number is ignored unless a
// function's comment says that the whole text has to be a number.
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
// Skip blanks, then read one sign (except in the UInt functions) and digits; above base 10 the
// digits include letters of either case. Without digits, or if the base isn't 2 to 36, the result
// is 0. In bases other than 10, a signed type is read as the unsigned type of its size.
// A number that is too large gives the largest value, or the smallest if it is negative. 8- and
// 16-bit types are limited to their range.
int32_t StrToInt32Core(const uint8_t** cursor, int32_t length, NumType numType, int32_t base);
uint32_t StrToUInt32Core(const uint8_t** cursor, int32_t length, NumType numType, int32_t base);
int64_t StrToInt64Core(const uint8_t** cursor, int32_t length, NumType numType, int32_t base);
uint64_t StrToUInt64Core(const uint8_t** cursor, int32_t length, NumType numType, int32_t base);
int32_t StreamToInt32Core(ByteStreamIterator& cursor, int32_t length, NumTypeWord numType, int32_t base);
uint32_t StreamToUInt32Core(ByteStreamIterator& cursor, int32_t length, NumTypeWord numType, int32_t base);
int64_t StreamToInt64Core(ByteStreamIterator& cursor, int32_t length, NumType numType, int32_t base);
uint64_t StreamToUInt64Core(ByteStreamIterator& cursor, int32_t length, NumType numType, int32_t base);

int32_t DecStrToNum(const uint8_t** cursor, int32_t length, NumType numType);
uint32_t UDecStrToNum(const uint8_t** cursor, int32_t length, NumType numType);
int32_t HexStrToNum(const uint8_t** cursor, int32_t length, NumType numType);
int32_t OctStrToNum(const uint8_t** cursor, int32_t length, NumType numType);
OUTSIDE_API int32_t BinStrToNum(const uint8_t** cursor, int32_t length, NumType numType);
// These functions read with 32 bits for all types except the 64-bit ones.
int64_t StrToNum64(const uint8_t** cursor, int32_t length, NumType numType, int32_t base, Bool32 isUnsigned);
int64_t RTStrToNum64(const uint8_t** cursor, int32_t length, NumType numType, int32_t base, Bool32 isUnsigned,
                     int64_t* value);
// Always store 0 in *err, which may be null. The stream is left behind the digits.
OUTSIDE_API int32_t CStrToNum32(const void* text, int32_t length, NumTypeWord numType, OrNull<MgErr*> err, int32_t base, Bool32 isUnsigned);
OUTSIDE_API int64_t CStrToNum64(const void* text, int32_t length, NumType numType, OrNull<MgErr*> err, int32_t base, Bool32 isUnsigned);
int32_t StreamToInt32(ByteStream& stream, int32_t length, NumTypeWord numType, OrNull<MgErr*> err, int32_t base,
                      Bool32 isUnsigned);
int64_t StreamToInt64(ByteStream& stream, int32_t length, NumType numType, OrNull<MgErr*> err, int32_t base,
                      Bool32 isUnsigned);

// -- Real numbers: a sign, digits, a decimal point and an exponent, or "inf" or "nan"; blanks may
// lie between these parts
// Returns the end of the number at the start of the text, or the text itself if there is no number.
OUTSIDE_API const uint8_t* ScanNumberSyntax(const void* text, int32_t length, uint8_t decimalPoint);
// Returns the length of the number. The stream's position doesn't change. Stores in *negative,
// which may be null, whether the number has a minus sign.
int32_t ScanNumberSyntaxInStream(ByteStream& stream, int32_t length, uint8_t decimalPoint, OrNull<Bool32*> negative);
double TextToFloat64(const void* text, int32_t length, uint8_t decimalPoint);

// If SI prefixes are allowed, "1.5k" is 1500. The prefix must stand at the end of the text or
// before a blank.
double SciTextToFloat64(const uint8_t** cursor, int32_t length, uint8_t decimalPoint, Bool32 allowPrefix);
constexpr int32_t kAllowSIPrefix = 0x10000;  // added to a numeric type
void SciStrToNum(const uint8_t** cursor, int32_t length, NumTypeWord typeAndFlags, void* value, uint8_t decimalPoint);
void RTSciStrToNum(const uint8_t** cursor, int32_t length, Bool32 useLocaleDecimalPoint, NumTypeWord typeAndFlags,
                   void* value);
// Reads "1 + 2.5i", "3i" or "2 arg 0.5". Without a second part the value is a real number; without
// any number *value doesn't change.
void SciStrToComplex(const uint8_t** cursor, int32_t length, NumTypeWord typeAndFlags, void* value, uint8_t decimalPoint);
// Returns kMemErr and stores 0 if the stream can't supply its bytes.
OUTSIDE_API MgErr SciStreamToNum(ByteStream& stream, int32_t length, NumTypeWord typeAndFlags, void* value, uint8_t decimalPoint);

// -- Any number in the display format kCode (see text/numbers/KCode.h)
// Return 1 if the whole text, except for blanks, was one number. Otherwise they return 0, but may
// have stored a value. Complex values are written as "1+2i", "3i" or "2 arg 0.5". An SI prefix may
// follow the number. value may be null. *kCodeInOut changes if a complex value has a time format.
int32_t NarrowStringToNumCore(OrNull<const void*> text, int32_t length, NumTypeWord numType, OrNull<void*> value, KCode* kCodeInOut,
                              uint8_t decimalPoint);
int32_t TextToNum(OrNull<const void*> text, int32_t length, NumType numType, OrNull<void*> value, KCode kCode);
// In mode 100, SI prefixes are read in every format; in any other mode, in all formats except
// hexadecimal.
OUTSIDE_API int32_t TextToNumWithMode(OrNull<const void*> text, int32_t length, NumType numType, OrNull<void*> value, KCode kCode, int32_t mode,
                                      uint8_t decimalPoint);
}
