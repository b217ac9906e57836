// Long strings, the engine's general text type. A null handle is an empty string everywhere.
// A failed call leaves the text as it was. Source text may lie inside the handle that is changed.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/PString.h"

using UnsetLStr = LStrHandle*;  // for a new text: a null handle, as another one would be lost

struct LStrArray {
    int32_t count;
    LStrHandle elements[1];
};
using LStrArrayHandle = LStrArray**;
using _LStrArray = LStrArray;

extern "C" {
// Negative, 0 or positive: the difference of the first differing bytes, else of the lengths.
// The Case forms ignore the case of letters.
int32_t LStrCmp(OrNull<const LStr*> a, OrNull<const LStr*> b);
int32_t LStrCaseCmp(OrNull<const LStr*> a, OrNull<const LStr*> b);
int32_t LHStrCmp(OrNull<LStrHandle> a, OrNull<LStrHandle> b);
int32_t LHStrCaseCmp(OrNull<LStrHandle> a, OrNull<LStrHandle> b);
bool LHStrEqual(OrNull<LStrHandle> a, OrNull<LStrHandle> b);
int32_t PtrLenStrCmp(OrNull<const void*> a, int32_t aLength, OrNull<const void*> b, int32_t bLength);
int32_t PtrLenStrCaseCmp(OrNull<const void*> a, int32_t aLength, OrNull<const void*> b, int32_t bLength);
OUTSIDE_API int32_t PStrLStrCaseCmp(ConstPStr a, OrNull<const LStr*> b);

inline int32_t LHStrLen(OrNull<LStrHandle> h) { return h ? (*h)->cnt : 0; }
inline uint8_t* LHStrBuf(OrNull<LStrHandle> h) { return h ? (*h)->str : nullptr; }

// To C and Pascal strings; each returns the length stored.
OUTSIDE_API int32_t LToCStr(OrNull<const LStr*> s, char* to);         // to has room for cnt + 1 bytes
int32_t LToCStrN(OrNull<const LStr*> s, char* to, int32_t size);  // cut at size - 1 characters
int32_t LToPStr(OrNull<const LStr*> s, PStr to);          // cut at 255 characters, which is reported
// kZeroByteErr: the text copied holds a 0 byte. The length goes to outLength, which may be null.
OUTSIDE_API [[nodiscard]] MgErr LToCStrNCheckNul(OrNull<const LStr*> s, char* to, int32_t size, OrNull<int32_t*> outLength);

// Into an LStr that has the room, at any alignment; each returns the length.
int32_t PToLStr(OrNull<ConstPStr> p, LStr* to);
OUTSIDE_API int32_t CStrToLStrBuf(OrNull<const char*> s, LStr* to);

// These take the address of a handle variable, which may hold null, and make it hold the text.
// An empty text disposes of the handle. kArgErr: null, or a negative length. kMemErr.
[[nodiscard]] MgErr LStrFromPtr(LStrHandle* h, int32_t length, OrNull<const void*> text);
[[nodiscard]] MgErr CToLHStr(OrNull<const char*> s, LStrHandle* h);
[[nodiscard]] MgErr PToLHStr(ConstPStr p, LStrHandle* h);
[[nodiscard]] MgErr SetLStrHandleSize(LStrHandle* h, int32_t length);  // new characters are undefined
[[nodiscard]] MgErr SetLStrHandleText(LStrHandle* h, OrNull<const void*> text, int32_t length);
[[nodiscard]] MgErr LStrAppendCStr(LStrHandle* h, OrNull<const char*> s);

// These take a handle. kArgErr: null.
OUTSIDE_API [[nodiscard]] MgErr LStrAppendLStr(LStrHandle h, OrNull<const LStr*> s);
// For many pieces: the handle grows beyond its text and never shrinks.
OUTSIDE_API [[nodiscard]] MgErr LStrAppendLStrEfficient(LStrHandle h, OrNull<const LStr*> s);
OUTSIDE_API [[nodiscard]] MgErr LStrAppendNulChar(LStrHandle h);
[[nodiscard]] MgErr LStrPrintf(LStrHandle h, const char* format, ...);  // replaces the text
OUTSIDE_API [[nodiscard]] MgErr LStrAppendPrintf(LStrHandle h, const char* format, ...);
void LStrToLower(OrNull<LStrHandle> h);
void LStrToUpper(OrNull<LStrHandle> h);

// Disposes of the elements that go; new ones are null. Without elements the array is null.
[[nodiscard]] MgErr LStrArrayResize(LStrArrayHandle* array, int32_t count);
}
