// Parts of a string exchanged for other text. A string without characters is null afterwards. The new text may lie in
// the string itself. After a failure the string is as it was.
#pragma once
#include "text/strings/LString.h"

// So many characters from the offset on, as far as there are. An offset outside changes nothing. Replaced gets what they
// were, unless it is null. kArgErr: no string.
MgErr ReplaceSubString(OrNull<LStrHandle*> string, const void* text, int32_t textLength, int32_t offset, int32_t length,
                       OrNull<LStrHandle*> replaced);

// Looks for the pattern from start on, and behind each replacement for the next. An empty pattern is before and behind every
// character. *past becomes the offset behind the last replacement, or -1; both outputs may be null.
MgErr SearchReplaceString(OrNull<LStrHandle*> string, const void* pattern, int32_t patternLength, const void* text, int32_t textLength, int32_t start,
                          Bool32 all, Bool32 ignoreCase, OrNull<int32_t*> count, OrNull<int32_t*> past);
