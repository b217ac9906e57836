// What compiled program code does with pieces of strings: it picks lines, compares, takes a known beginning off, sorts,
// and exchanges strings with C and Pascal code.
//
// Texts come as a length and the bytes, which may lie in the string that a result goes to. A result goes to a handle
// variable, which may hold null.
#pragma once
#include "core/Flags.h"
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"
#include "types/kinds/containers/DataCopy.h"
#include <algorithm>
#include <string_view>

// Where a piece of a text goes: an LStrHandle*, which gets a copy; or, where the caller says so, an SString*, which shows the text itself.
using PieceOut = void*;

inline std::string_view ViewOf(OrNull<LStrHandle> h) { return {reinterpret_cast<const char*>(LHStrBuf(h)), size_t(std::max(LHStrLen(h), 0))}; }

constexpr int32_t kMaxMadeString = (1 << 30) - 64;  // as large as arrays get; more is kMemErr

// The rest of a text: a view of it (an SString) with byReference, else a copy in a handle variable.
[[nodiscard]] MgErr StoreRestOfString(int32_t length, const uint8_t* text, PieceOut rest, bool byReference);
// Whether the text is part of what the handle holds: a result that replaces it would take the text away.
bool LiesIn(const uint8_t* text, OrNull<LStrHandle> h);
bool HasPrefix(int32_t length, const uint8_t* text, int32_t prefixLength, const uint8_t* prefix);
// The prefix and what is added to it. Who makes a long text adds piece by piece to what he has, which then stays in its place.
[[nodiscard]] MgErr StoreJoined(int32_t prefixLength, const uint8_t* prefix, std::string_view added, LStrHandle* result);
// So many bytes from the offset on, as far as there are.
OUTSIDE_API [[nodiscard]] MgErr CopySubLStr(OrNull<LStrHandle> source, int32_t offset, int32_t length, LStrHandle* destination);  // offset, length: any numbers, which are cut to what there is

// Stores the character at the offset; the offset of the one behind it, or the string's length when there is none. -1: it
// could not be stored.
OUTSIDE_API int32_t GetNextCharacter(OrNull<LStrHandle> string, int32_t offset, LStrHandle* character);

int32_t SubStrCmp(OrNull<const SString*> a, OrNull<const SString*> b);  // as PtrLenStrCmp; null comes first

// The prefix and line number lineIndex of the text, which counts from 0 and ends at CR, LF or both.
MgErr IndexLineConcat(int32_t prefixLength, const uint8_t* prefix, int32_t lineIndex, int32_t length, const uint8_t* text,
                      LStrHandle* result);  // lineIndex: any number; other lines are empty

// Takes the first string off the beginning of the text, else the second one, else nothing.
MgErr SelectStrip(int32_t length, const uint8_t* text, int32_t firstLength, const uint8_t* first, int32_t secondLength,
                  const uint8_t* second, OrNull<uint8_t*> isFirst, PieceOut rest, Bool32 restByReference);

struct StringElements {  // each begins with a string's handle
    const uint8_t* first;
    int32_t count;
    int32_t stride;
};
// The same with many strings; the index of the first that fits, or -1. An empty one always does.
MgErr IndexStrip(int32_t length, const uint8_t* text, OrNull<const StringElements*> strings, OrNull<int32_t*> index, PieceOut rest,
                 Bool32 restByReference);

// By the string that each element begins with, in the locale's order; the error of the comparison.
MgErr LocaleAwareStringArraySort(OrNull<uint8_t*> lstrHandles, int32_t count, int32_t stride);  // stride: in bytes, from 4

// X strings are C strings or Pascal strings. They lie in a handle or behind a pointer.
enum XStrFlag : int32_t { kXStrPlain = 0, kXStrPascal = 1, kXStrPointer = 2 };
FLAGS(XStrFlag)
// destination: a UHandle*, or with kXStrPointer a buffer that is large enough.
MgErr LStrToXStr(OrNull<LStrHandle> source, void* destination, XStrFlag flags);  // Pascal strings are cut at 255 characters
// source: a UHandle, or with kXStrPointer the string itself.
MgErr XStrToLStr(OrNull<void*> source, LStrHandle* destination, XStrFlag flags);
// The X string is what the other string holds. Only the first flag has a meaning here.
MgErr LStrToInnerLStrXStr(OrNull<LStrHandle> source, LStrHandle* destination, XStrFlag flags);  // kXStrPlain or kXStrPascal
MgErr InnerLStrXStrToLStr(OrNull<LStrHandle> source, LStrHandle* destination, XStrFlag flags);  // kXStrPlain or kXStrPascal
