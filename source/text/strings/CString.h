// Character classes and C strings. Text is a sequence of single bytes, compared as unsigned values;
// letter case follows the C library's tables.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

// A byte's value, 0 to 255, or -1 at a text's end.
using ByteOrEnd = int32_t;

extern "C" {

// Each takes the unsigned byte value. The tests give non-zero for yes.
int32_t IsDigit(ByteOrEnd c);
int32_t IsAlpha(ByteOrEnd c);
int32_t IsPunct(ByteOrEnd c);
OUTSIDE_API int32_t IsLower(ByteOrEnd c);
OUTSIDE_API int32_t IsUpper(ByteOrEnd c);
int32_t ToLower(ByteOrEnd c);
int32_t ToUpper(ByteOrEnd c);

extern const char gHexChar[17];
inline char HexChar(uint32_t digit) { return gHexChar[digit & 15]; }  // of the low four bits

// The separator of the process. It is set at start-up and only read afterwards.
extern uint8_t gDecimalPoint;
inline uint8_t GetDecimalPoint() { return gDecimalPoint; }
void SetDecimalPoint(uint8_t c);

// Where the next character starts. Every character is one byte, so the text isn't looked at.
inline int32_t NextCharIndex(const void* text, int32_t index) { return index + 1; }

int32_t StrLen(const char* s);
char* StrCpy(char* to, const char* from);
OUTSIDE_API int32_t StrCat(char* to, const char* from);  // the new length
// At most count bytes, the rest of them filled with 0. No terminator when from has count or more.
OUTSIDE_API void StrNCpy(char* to, const char* from, int32_t count);

// Negative, 0 or positive. The Case forms ignore the case of letters.
int32_t StrCmp(const char* a, const char* b);
int32_t StrCaseCmp(const char* a, const char* b);
OUTSIDE_API int32_t StrNCmp(const char* a, const char* b, int32_t count);
int32_t StrNCaseCmp(const char* a, const char* b, int32_t count);
inline bool StrEqual(const char* a, const char* b) { return StrCmp(a, b) == 0; }
inline bool StrNCaseEqual(const char* a, const char* b, int32_t count) { return StrNCaseCmp(a, b, count) == 0; }

// BlockCmp ignoring the case of letters.
int32_t BlockCaseCmp(const void* a, const void* b, uint32_t size);

// In place, count bytes, whatever they hold.
void StrToUpper(OrNull<void*> text, int32_t count);
void StrToLower(OrNull<void*> text, int32_t count);

// The hash of the System V binary interface. With upper set, of the upper-cased text.
uint32_t TextHash(const void* text, uint32_t length, bool upper);
}
