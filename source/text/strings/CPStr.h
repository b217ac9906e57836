// A list of short texts in one handle: a count, followed by that many Pascal strings without gaps.
// The handle may be larger than its list. An index beyond either end of the list stands for that
// end, so 0x7FFFFFFF appends.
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
int32_t CPStrSize(const CPStr* list);              // in bytes
int32_t CPStrCmp(const CPStr* a, const CPStr* b);  // compares string by string, then the counts
bool CPStrEqual(const CPStr* a, const CPStr* b);

// Returns a string that is valid until the handle is resized. In an empty list this is the empty
// string.
ConstPStr CPStrIndex(CPStrHandle h, int32_t index);

// Returns kFailureErr for a null argument. These functions leave the list as it was if they fail.
[[nodiscard]] MgErr CPStrInsert(CPStrHandle h, ConstPStr p, ListPosition index);
// If `exact` is 0, the handle only grows when it is too small. So a list can be built in a handle
// with spare room.
[[nodiscard]] MgErr CPStrInsertEfficient(CPStrHandle h, ConstPStr p, ListPosition index, Bool32 exact);
// Returns kArgErr if the list is empty.
OUTSIDE_API [[nodiscard]] MgErr CPStrRemove(CPStrHandle h, int32_t index);
[[nodiscard]] MgErr CPStrReplace(CPStrHandle h, ConstPStr p, int32_t index);
MgErr CPStrClear(CPStrHandle h);  // returns kArgErr for a null handle

// Returns the index of the first string for which match(key, string) returns 0, or -1 if there is
// none.
using CPStrMatchProc = int32_t (*)(const void* key, ConstPStr string);
int32_t CPStrSearch(CPStrHandle h, const void* key, CPStrMatchProc match);
}

std::vector<std::string> CPStrTexts(OrNull<CPStrHandle> h);  // empty for a null handle
