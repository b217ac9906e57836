// Pascal strings: a length byte, followed by the characters. A buffer for one has 256 bytes.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/CString.h"

extern "C" {
PStr PStrCpy(PStr to, ConstPStr from);
// Copies at most size bytes, including the length byte. The size must be at least 1.
PStr PStrNCpy(PStr to, ConstPStr from, int32_t size);
int32_t PStrCat(PStr to, ConstPStr from);  // cut at 255 characters; returns the new length

// Return the difference of the first bytes that differ, or else of the lengths. The Case functions
// ignore the case of letters.
int32_t PStrCmp(ConstPStr a, ConstPStr b);
int32_t PStrCaseCmp(ConstPStr a, ConstPStr b);
bool PStrEqual(ConstPStr a, ConstPStr b);
bool PStrCaseEqual(ConstPStr a, ConstPStr b);
// Comparisons for sorting and searching. Each parameter is the address of a ConstPStr.
OUTSIDE_API int32_t PPStrCmp(const void* a, const void* b);
OUTSIDE_API int32_t PPStrCaseCmp(const void* a, const void* b);

void PStrTerminate(PStr p);                    // writes a 0 behind the text; in a string of 255 characters the 0 replaces the last one
OUTSIDE_API void PStrTerminateIfRoom(PStr p);  // doesn't change a string of 255 characters

int32_t PToCStr(ConstPStr p, char* to);   // returns the length; to and p may be the same buffer
int32_t CToPStr(const char* s, PStr to);  // cut at 255 characters; returns the length

// Searches from index start on, ignoring the case of letters. Returns the index behind the match,
// or -1 if there is none or the pattern is empty.
int32_t PStrCaseSearch(ConstPStr text, int32_t start, ConstPStr pattern);
// Returns 1 if something was replaced. If the result would be longer than 255 characters, returns 0
// and makes `out` empty. An empty search text is never found. `out` and `in` may be the same string.
OUTSIDE_API int32_t PStrReplaceAll(PStr out, ConstPStr in, const char* find, const char* replacement);

// Write text formatted as SPrintf does, cut at 255 characters. Return the length.
int32_t PPrintf(PStr to, const char* format, ...);
int32_t PPrintfp(PStr to, ConstPStr format, ...);

OUTSIDE_API uint32_t PStrHash(OrNull<ConstPStr> p, Bool32 upper);  // 0 for null and for the empty string
OUTSIDE_API PStr PStrDup(OrNull<ConstPStr> p);                     // allocates a copy; returns null if p is null or memory is exhausted
}
