// Long strings, the engine's general text type. All functions take a null handle for an empty
// string.
// A failed call leaves the text as it was. The source text may lie inside the handle that is
// changed.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/PString.h"

struct LStrArray {
    int32_t count;
    LStrHandle elements[1];
};
using LStrArrayHandle = LStrArray**;
using _LStrArray = LStrArray;

extern "C" {
// Return a negative number, 0 or a positive number: the difference of the first bytes that differ,
// or else of the lengths. The Case functions ignore the case of letters.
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

// Convert to C and Pascal strings. Each function returns the length stored.
OUTSIDE_API int32_t LToCStr(OrNull<const LStr*> s, char* to);     // to has room for cnt + 1 bytes
int32_t LToCStrN(OrNull<const LStr*> s, char* to, int32_t size);  // cut at size - 1 characters
int32_t LToPStr(OrNull<const LStr*> s, PStr to);                  // cut at 255 characters; cutting is reported
// Returns kZeroByteErr if the copied text holds a 0 byte. Stores the length in outLength, which may
// be null.
OUTSIDE_API [[nodiscard]] MgErr LToCStrNCheckNul(OrNull<const LStr*> s, char* to, int32_t size, OrNull<int32_t*> outLength);

// Write into an LStr that has enough room, at any alignment. Both return the length.
int32_t PToLStr(OrNull<ConstPStr> p, LStr* to);
OUTSIDE_API int32_t CStrToLStrBuf(OrNull<const char*> s, LStr* to);

// These functions take the address of a handle variable, which may hold null, and store the text in
// it. An empty text disposes of the handle. Return kArgErr for a null address or a negative length,
// and kMemErr when memory is exhausted.
[[nodiscard]] MgErr LStrFromPtr(LStrHandle* h, int32_t length, OrNull<const void*> text);
[[nodiscard]] MgErr CToLHStr(OrNull<const char*> s, LStrHandle* h);
[[nodiscard]] MgErr PToLHStr(ConstPStr p, LStrHandle* h);
[[nodiscard]] MgErr SetLStrHandleSize(LStrHandle* h, int32_t length);  // new characters are undefined
[[nodiscard]] MgErr SetLStrHandleText(LStrHandle* h, OrNull<const void*> text, int32_t length);
[[nodiscard]] MgErr LStrAppendCStr(LStrHandle* h, OrNull<const char*> s);

// These functions take a handle. They return kArgErr if it is null.
OUTSIDE_API [[nodiscard]] MgErr LStrAppendLStr(LStrHandle h, OrNull<const LStr*> s);
// For appending many pieces: allocates more than the text needs, and never shrinks the handle.
OUTSIDE_API [[nodiscard]] MgErr LStrAppendLStrEfficient(LStrHandle h, OrNull<const LStr*> s);
OUTSIDE_API [[nodiscard]] MgErr LStrAppendNulChar(LStrHandle h);
[[nodiscard]] MgErr LStrPrintf(LStrHandle h, const char* format, ...);  // replaces the text
OUTSIDE_API [[nodiscard]] MgErr LStrAppendPrintf(LStrHandle h, const char* format, ...);
void LStrToLower(OrNull<LStrHandle> h);
void LStrToUpper(OrNull<LStrHandle> h);

// Disposes of elements beyond the new count; added elements are null. With a count of 0 the array
// becomes null.
[[nodiscard]] MgErr LStrArrayResize(LStrArrayHandle* array, int32_t count);
}
