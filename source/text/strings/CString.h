// Character classes and C strings. Text consists of single bytes, which are compared as unsigned
// values. Letter case follows the C library's tables.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

extern "C" {

// These functions take a byte's value from 0 to 255, or -1 at the end of a text. The Is functions
// return a non-zero value for yes.
int32_t IsDigit(int32_t c);
int32_t IsAlpha(int32_t c);
int32_t IsPunct(int32_t c);
OUTSIDE_API int32_t IsLower(int32_t c);
OUTSIDE_API int32_t IsUpper(int32_t c);
int32_t ToLower(int32_t c);
int32_t ToUpper(int32_t c);

extern const char gHexChar[17];
inline char HexChar(uint32_t digit) { return gHexChar[digit & 15]; }  // digit for the low four bits

// The decimal separator of the whole process. Set at start-up, and only read afterwards.
extern uint8_t gDecimalPoint;
inline uint8_t GetDecimalPoint() { return gDecimalPoint; }
void SetDecimalPoint(uint8_t c);

// Index of the next character. Every character is one byte, so the text isn't read.
inline int32_t NextCharIndex(const void* text, int32_t index) { return index + 1; }

int32_t StrLen(const char* s);
char* StrCpy(char* to, const char* from);
OUTSIDE_API int32_t StrCat(char* to, const char* from);  // returns the new length
// Copies at most count bytes and fills the rest of them with 0. Writes no terminator if `from` has
// count bytes or more.
OUTSIDE_API void StrNCpy(char* to, const char* from, int32_t count);

// Return a negative number, 0 or a positive number. The Case functions ignore the case of letters.
int32_t StrCmp(const char* a, const char* b);
int32_t StrCaseCmp(const char* a, const char* b);
OUTSIDE_API int32_t StrNCmp(const char* a, const char* b, int32_t count);
int32_t StrNCaseCmp(const char* a, const char* b, int32_t count);
inline bool StrEqual(const char* a, const char* b) { return StrCmp(a, b) == 0; }
inline bool StrNCaseEqual(const char* a, const char* b, int32_t count) { return StrNCaseCmp(a, b, count) == 0; }

// Like BlockCmp, but ignores the case of letters.
int32_t BlockCaseCmp(const void* a, const void* b, uint32_t size);

// Convert count bytes in place; a 0 byte doesn't end the text.
void StrToUpper(OrNull<void*> text, int32_t count);
void StrToLower(OrNull<void*> text, int32_t count);

// Returns the hash that the System V binary interface defines. If `upper` is set, the text is hashed
// in upper case.
uint32_t TextHash(const void* text, uint32_t length, bool upper);
}
