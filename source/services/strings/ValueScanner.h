// Reads values from text under a format string (FormatLanguage.h).
//
// A blank in the format stands for any white space, also none; other characters have to be in the text. Each value that is
// missing becomes its default, or zero and empty.
#pragma once
#include "services/strings/FormatArguments.h"

struct ScanResult {
    int32_t used = 0;  // bytes of the text
    MgErr err = kNoErr;
    int32_t failIndex = 0;  // the first output that was not read, from 1
};

// The format is one that CheckFormatString takes. Outputs are read in order, whatever positions the format gives. defaults has a
// pointer for each output, which may be null or the output's own, or is null. fromFile: line ends in strings become the engine's.
ScanResult ScanValues(const FormatArguments& outputs, OrNull<DefaultValues> defaults, std::string_view format, std::string_view text,
                      bool fromFile);  // format: one that CheckFormatString takes

// One value; the number of bytes left. A string takes the whole text with %s. A text that differs from the format is left whole, and
// gives the default. An empty format is the usual one of the type.
int32_t ScanSingleValue(const TDR& type, std::string_view formatOrDefault, std::string_view text, OrNull<const void*> byDefault,
                        OrNull<void*> output);
