// String operations for compiled program code: picking lines, comparing, removing a known prefix, sorting, and exchanging
// strings with C and Pascal code.
//
// Input texts are passed as a length and a pointer to the bytes, which may belong to the string that receives the result.
// Results are stored in a handle variable, which may hold null.
#pragma once
#include "core/Flags.h"
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"
#include "types/kinds/containers/DataCopy.h"
#include <algorithm>
#include <string_view>

inline std::string_view ViewOf(OrNull<LStrHandle> h) { return {reinterpret_cast<const char*>(LHStrBuf(h)), size_t(std::max(LHStrLen(h), 0))}; }

constexpr int32_t kMaxMadeString = (1 << 30) - 64;  // strings can't be larger than arrays; more is kMemErr

// Stores the rest of a text: as a reference into it if byReference is set (`rest` is an SString*), else as a copy (`rest` is
// an LStrHandle*).
[[nodiscard]] MgErr StoreRestOfString(int32_t length, const uint8_t* text, void* rest, bool byReference);
// Whether the text lies inside the handle's block. If so, storing a result in that handle would destroy the text.
bool LiesIn(const uint8_t* text, OrNull<LStrHandle> h);
bool HasPrefix(int32_t length, const uint8_t* text, int32_t prefixLength, const uint8_t* prefix);
// Stores the prefix followed by `added`. To build a long text, pass the text so far as the prefix: it is then extended in
// place.
[[nodiscard]] MgErr StoreJoined(int32_t prefixLength, const uint8_t* prefix, std::string_view added, LStrHandle* result);
// Copies `length` bytes from `offset` on. Both may be any number, and are limited to the bytes that exist.
CPP_API [[nodiscard]] MgErr CopySubLStr(OrNull<LStrHandle> source, int32_t offset, int32_t length, LStrHandle* destination);

// Stores the character at `offset`. Returns the offset of the next character, or the string's length if there is none.
// Returns -1 if the character could not be stored.
CPP_API int32_t GetNextCharacter(OrNull<LStrHandle> string, int32_t offset, LStrHandle* character);

int32_t SubStrCmp(OrNull<const SString*> a, OrNull<const SString*> b);  // ordered like PtrLenStrCmp; null comes first

// Stores the prefix followed by one line of the text. Lines count from 0 and end at CR, LF or CR LF; an index without a line
// gives an empty one.
MgErr IndexLineConcat(int32_t prefixLength, const uint8_t* prefix, int32_t lineIndex, int32_t length, const uint8_t* text,
                      LStrHandle* result);

// Removes the first string from the beginning of the text if it is there, else the second one, else nothing.
MgErr SelectStrip(int32_t length, const uint8_t* text, int32_t firstLength, const uint8_t* first, int32_t secondLength,
                  const uint8_t* second, OrNull<uint8_t*> isFirst, void* rest, Bool32 restByReference);

struct StringElements {  // each begins with a string's handle
    const uint8_t* first;
    int32_t count;
    int32_t stride;
};
// Removes the first of many strings that the text begins with. `index` receives its index, or -1. An empty string always
// matches.
MgErr IndexStrip(int32_t length, const uint8_t* text, OrNull<const StringElements*> strings, OrNull<int32_t*> index, void* rest,
                 Bool32 restByReference);

// Sorts elements by the string that each begins with, in the locale's order. Returns the error of the comparison. `stride`
// is in bytes, at least 4.
MgErr LocaleAwareStringArraySort(OrNull<void*> lstrHandles, int32_t count, int32_t stride);

// An "X string" is a C string or a Pascal string, which lies in a handle or behind a pointer.
enum XStrFlag : int32_t { kXStrPlain = 0, kXStrPascal = 1, kXStrPointer = 2 };
FLAGS(XStrFlag)
// `destination` is a UHandle*; with kXStrPointer it is a buffer, which must be large enough. Pascal strings are cut at 255
// characters.
MgErr LStrToXStr(OrNull<LStrHandle> source, void* destination, XStrFlag flags);
// `source` is a UHandle; with kXStrPointer it is the string itself.
MgErr XStrToLStr(OrNull<void*> source, LStrHandle* destination, XStrFlag flags);
// Convert a string to one whose content is a C string or a Pascal string, and back. `flags` is kXStrPlain or kXStrPascal.
MgErr LStrToInnerLStrXStr(OrNull<LStrHandle> source, LStrHandle* destination, XStrFlag flags);
MgErr InnerLStrXStrToLStr(OrNull<LStrHandle> source, LStrHandle* destination, XStrFlag flags);
