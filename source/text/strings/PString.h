// Pascal strings: a length byte, then the characters. A buffer for one has 256 bytes.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/CString.h"

extern "C" {
PStr PStrCpy(PStr to, ConstPStr from);
// At most size bytes, the length byte among them; size is at least 1.
PStr PStrNCpy(PStr to, ConstPStr from, int32_t size);
int32_t PStrCat(PStr to, ConstPStr from);  // cut at 255 characters; the new length

// The difference of the first differing bytes, else of the lengths. The Case forms ignore the case of letters.
int32_t PStrCmp(ConstPStr a, ConstPStr b);
int32_t PStrCaseCmp(ConstPStr a, ConstPStr b);
bool PStrEqual(ConstPStr a, ConstPStr b);
bool PStrCaseEqual(ConstPStr a, ConstPStr b);
// For sorting and searching: each takes the addresses of two pointers to strings.
// a: what sorting hands over: the address of a ConstPStr.
OUTSIDE_API int32_t PPStrCmp(const void* a, const void* b);
OUTSIDE_API int32_t PPStrCaseCmp(const void* a, const void* b);

void PStrTerminate(PStr p);        // a 0 behind the text; at length 255 it replaces the last character
OUTSIDE_API void PStrTerminateIfRoom(PStr p);  // leaves a string of 255 characters alone

int32_t PToCStr(ConstPStr p, char* to);   // the length; also in place
int32_t CToPStr(const char* s, PStr to);  // cut at 255 characters; the length

// The index behind the first match from start on, ignoring the case of letters; -1: none, or an empty pattern.
int32_t PStrCaseSearch(ConstPStr text, int32_t start, ConstPStr pattern);
// 1 when something was replaced. A result over 255 characters leaves out empty and gives 0.
// An empty search text occurs nowhere. Out may be in.
OUTSIDE_API int32_t PStrReplaceAll(PStr out, ConstPStr in, const char* find, const char* replacement);

// Formatted text as SPrintf makes it, cut at 255 characters; the length.
int32_t PPrintf(PStr to, const char* format, ...);
int32_t PPrintfp(PStr to, ConstPStr format, ...);

OUTSIDE_API uint32_t PStrHash(OrNull<ConstPStr> p, Bool32 upper);  // 0 for null and for the empty string
OUTSIDE_API PStr PStrDup(OrNull<ConstPStr> p);              // a new pointer; null for null and when memory is exhausted
}
