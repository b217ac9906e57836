// Long strings, the engine's general text type. A null handle is an empty string everywhere.
// A failed call leaves the text as it was. Source text may lie inside the handle that is changed.
#pragma once
#include "text/strings/PString.h"

struct LStrArray {
    int32_t count;
    LStrHandle elements[1];
};
using LStrArrayHandle = LStrArray**;
using _LStrArray = LStrArray;

extern "C" {
// Negative, 0 or positive: the difference of the first differing bytes, else of the lengths.
// The Case forms ignore the case of letters.
int32_t LStrCmp(const LStr* a, const LStr* b);
int32_t LStrCaseCmp(const LStr* a, const LStr* b);
int32_t LHStrCmp(LStrHandle a, LStrHandle b);
int32_t LHStrCaseCmp(LStrHandle a, LStrHandle b);
bool LHStrEqual(LStrHandle a, LStrHandle b);
int32_t PtrLenStrCmp(const void* a, int32_t aLength, const void* b, int32_t bLength);
int32_t PtrLenStrCaseCmp(const void* a, int32_t aLength, const void* b, int32_t bLength);
int32_t PStrLStrCaseCmp(ConstPStr a, const LStr* b);

inline int32_t LHStrLen(LStrHandle h) { return h ? (*h)->cnt : 0; }
inline uint8_t* LHStrBuf(LStrHandle h) { return h ? (*h)->str : nullptr; }

// To C and Pascal strings; each returns the length stored.
int32_t LToCStr(const LStr* s, char* to);                 // to has room for cnt + 1 bytes
int32_t LToCStrN(const LStr* s, char* to, int32_t size);  // cut at size - 1 characters
int32_t LToPStr(const LStr* s, PStr to);                  // cut at 255 characters, which is reported
// kZeroByteErr: the text copied holds a 0 byte. The length goes to outLength, which may be null.
[[nodiscard]] MgErr LToCStrNCheckNul(const LStr* s, char* to, int32_t size, int32_t* outLength);

// Into an LStr that has the room, at any alignment; each returns the length.
int32_t PToLStr(ConstPStr p, LStr* to);
int32_t CStrToLStrBuf(const char* s, LStr* to);

// These take the address of a handle variable, which may hold null, and make it hold the text.
// An empty text disposes of the handle. kArgErr: null, or a negative length. kMemErr.
[[nodiscard]] MgErr LStrFromPtr(LStrHandle* h, int32_t length, const void* text);
[[nodiscard]] MgErr CToLHStr(const char* s, LStrHandle* h);
[[nodiscard]] MgErr PToLHStr(ConstPStr p, LStrHandle* h);
[[nodiscard]] MgErr SetLStrHandleSize(LStrHandle* h, int32_t length);  // new characters are undefined
[[nodiscard]] MgErr SetLStrHandleText(LStrHandle* h, const void* text, int32_t length);
[[nodiscard]] MgErr LStrAppendCStr(LStrHandle* h, const char* s);

// These take a handle. kArgErr: null.
[[nodiscard]] MgErr LStrAppendLStr(LStrHandle h, const LStr* s);
// For many pieces: the handle grows beyond its text and never shrinks.
[[nodiscard]] MgErr LStrAppendLStrEfficient(LStrHandle h, const LStr* s);
[[nodiscard]] MgErr LStrAppendNulChar(LStrHandle h);
[[nodiscard]] MgErr LStrPrintf(LStrHandle h, const char* format, ...);        // replaces the text
[[nodiscard]] MgErr LStrAppendPrintf(LStrHandle h, const char* format, ...);
void LStrToLower(LStrHandle h);
void LStrToUpper(LStrHandle h);

// Disposes of the elements that go; new ones are null. Without elements the array is null.
[[nodiscard]] MgErr LStrArrayResize(LStrArrayHandle* array, int32_t count);
}
