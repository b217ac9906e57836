// The nodes that format values into strings and files, as compiled program code calls them.
//
// An error of the format is its negative code (FormatArguments.h); *failIndex then says which argument is to blame. Without a format
// each value takes its usual form.
#pragma once
#include "services/strings/FormatArguments.h"
#include "services/strings/StringPieces.h"
#include "text/strings/LString.h"

// The text follows the initial one, which may be in the output's own handle. After an error the output is empty.
MgErr DoStrPrintfNode(OrNull<LStrHandle> format, OrNull<LStrHandle> initial, LStrHandle* output, int32_t count, OrNull<int32_t*> failIndex,
                      OrNull<const ArgumentRecord*> arguments, OrNull<const DSTM*> typeMap);

// The prefix and one value. What a format does not understand is text.
MgErr FormatConcat(int32_t prefixLength, const uint8_t* prefix, const DSTM* typeMap, int32_t typeIndex, OrNull<const void*> datum,
                   int32_t formatLength, const uint8_t* formatOrDefault, LStrHandle* result);

// For values that stand alone: "%s" for texts, else "%g".
std::string_view DefaultFormatOf(const TDR& type);

// The nodes that read values. Of what they didn't find *failIndex is the number, from 1; -85 is the error then, and the outputs have
// their defaults (ValueScanner.h).

// From the offset on. What is left goes to remaining and the place where it begins to *offsetPast; both may be null.
MgErr DoStrScanfNode(OrNull<LStrHandle> format, OrNull<LStrHandle> input, OrNull<LStrHandle*> remaining, int32_t offset, OrNull<int32_t*> offsetPast,
                     int32_t count, OrNull<int32_t*> failIndex, OrNull<DefaultValues> defaults, const ArgumentRecord* outputs,
                     const DSTM* typeMap);

// One value; the rest of the text goes where StoreRestOfString puts it.
MgErr FormatStrip(int32_t length, const uint8_t* text, const DSTM* typeMap, int32_t typeIndex, OrNull<const void*> byDefault,
                  OrNull<void*> output, int32_t formatLength, const uint8_t* formatOrDefault, PieceOut rest, Bool32 restByReference);

// What the nodes for strings and those for files have in common. The program's format is checked first.
[[nodiscard]] MgErr PrintValues(OrNull<LStrHandle> format, int32_t count, OrNull<int32_t*> failIndex, OrNull<const ArgumentRecord*> records,
                                OrNull<const DSTM*> typeMap, bool toFile, std::string* textInOut);
// *used becomes the number of bytes that were read.
[[nodiscard]] MgErr ReadValues(OrNull<LStrHandle> format, const FormatArguments& outputs, OrNull<DefaultValues> defaults, std::string_view text,
                               bool fromFile, OrNull<int32_t*> failIndex, int32_t* used);
