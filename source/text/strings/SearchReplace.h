// Replaces parts of a string by other text. If the string becomes empty, its handle becomes null.
// The new text may lie inside the string itself. After an error the string is unchanged.
#pragma once
#include "text/strings/LString.h"

// Replaces length characters from the offset on, or fewer at the end of the string. An offset
// outside the string changes nothing. Stores the replaced characters in *replaced, which may be
// null. Returns kArgErr if string is null.
MgErr ReplaceSubString(LStrHandle* string, const void* text, int32_t textLength, int32_t offset, int32_t length,
                       OrNull<LStrHandle*> replaced);

// Searches for the pattern from `start` on; if `all` is set, continues behind each replacement. An
// empty pattern matches before and behind every character. Stores the number of replacements in
// *count, and the offset behind the last one, or -1, in *past. Both outputs may be null.
MgErr SearchReplaceString(LStrHandle* string, const void* pattern, int32_t patternLength, const void* text, int32_t textLength, int32_t start,
                          Bool32 all, Bool32 ignoreCase, OrNull<int32_t*> count, OrNull<int32_t*> past);
