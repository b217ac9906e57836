// Reads values from text under a format string (FormatLanguage.h).
//
// A blank in the format matches any amount of white space, including none; other characters must be in the text. A missing
// value becomes its default, or else zero or empty.
#pragma once
#include "services/strings/FormatArguments.h"

struct ScanResult {
    int32_t used = 0;  // number of bytes read
    MgErr err = kNoErr;
    int32_t failIndex = 0;  // number of the first output that was not read, from 1
};

// Reads values in the order of the outputs, whatever positions the format gives. CheckFormatString must have accepted the
// format. `defaults` has a pointer to the default value of each output. It may be null, and so may each of its pointers; a
// pointer may also be the output's own. With fromFile, line ends in strings are converted to the engine's.
ScanResult ScanValues(const FormatArguments& outputs, OrNull<const void* const*> defaults, std::string_view format, std::string_view text,
                      bool fromFile);

// Reads one value, and returns the number of bytes that are left. With %s, a string takes the whole text. If the text
// doesn't match the format, nothing is read, and the output gets its default. An empty format means the usual one of the
// type.
int32_t ScanSingleValue(const TDR& type, std::string_view formatOrDefault, std::string_view text, OrNull<const void*> byDefault,
                        OrNull<void*> output);
