// A list of short texts in one handle: a count, then that many Pascal strings back to back.
// A handle may be larger than its list. An index beyond the list means its nearest end, so 0x7FFFFFFF appends.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/PString.h"
#include <string>
#include <vector>

struct CPStr {
    int32_t count;
    uint8_t strings[1];
};
using CPStrHandle = CPStr**;

extern "C" {
int32_t CPStrSize(const CPStr* list);  // in bytes
int32_t CPStrCmp(const CPStr* a, const CPStr* b);  // string by string, then by count
bool CPStrEqual(const CPStr* a, const CPStr* b);

// Valid until the handle is resized. An empty list gives the empty string.
ConstPStr CPStrIndex(CPStrHandle h, int32_t index);

// kFailureErr: a null argument. A failed call leaves the list as it was.
[[nodiscard]] MgErr CPStrInsert(CPStrHandle h, ConstPStr p, ListPosition index);
// With exact 0 the handle only grows when it is too small, so that a list can be built in one that has room.
[[nodiscard]] MgErr CPStrInsertEfficient(CPStrHandle h, ConstPStr p, ListPosition index, Bool32 exact);
// kArgErr: the list is empty.
OUTSIDE_API [[nodiscard]] MgErr CPStrRemove(CPStrHandle h, int32_t index);
[[nodiscard]] MgErr CPStrReplace(CPStrHandle h, ConstPStr p, int32_t index);
MgErr CPStrClear(CPStrHandle h);  // kArgErr: null

// The first string for which match(key, string) gives 0; -1: none.
using CPStrMatchProc = int32_t (*)(const void* key, ConstPStr string);
int32_t CPStrSearch(CPStrHandle h, const void* key, CPStrMatchProc match);
}

std::vector<std::string> CPStrTexts(OrNull<CPStrHandle> h);  // null: none
