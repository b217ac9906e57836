// The nodes that format values into strings and files, and read values from them, as called by compiled program code.
//
// Errors in a format are returned as negative codes (FormatArguments.h); *failIndex is then the number of the argument with
// the error. Without a format, each value takes the usual form of its type.
#pragma once
#include "services/strings/FormatArguments.h"
#include "services/strings/StringPieces.h"
#include "text/strings/LString.h"

// Appends the formatted text to `initial`, which may be the output's own handle. After an error the output is empty.
MgErr DoStrPrintfNode(OrNull<LStrHandle> format, OrNull<LStrHandle> initial, LStrHandle* output, int32_t count, OrNull<int32_t*> failIndex,
                      OrNull<const ArgumentRecord*> arguments, OrNull<const DSTM*> typeMap);

// Stores the prefix followed by one formatted value. Parts of the format that aren't valid are copied as text.
MgErr FormatConcat(int32_t prefixLength, const uint8_t* prefix, const DSTM* typeMap, int32_t typeIndex, OrNull<const void*> datum,
                   int32_t formatLength, const uint8_t* formatOrDefault, LStrHandle* result);

// The format for a single value: "%s" for texts, else "%g".
std::string_view DefaultFormatOf(const TDR& type);

// These functions read values. If a value can't be read, they return -85, set *failIndex to its number, from 1, and give the
// outputs their default values (ValueScanner.h).

// Reads from `offset` on. `remaining` receives the rest of the text, and *offsetPast the offset where the rest begins; both
// may be null.
MgErr DoStrScanfNode(OrNull<LStrHandle> format, OrNull<LStrHandle> input, OrNull<LStrHandle*> remaining, int32_t offset, OrNull<int32_t*> offsetPast,
                     int32_t count, OrNull<int32_t*> failIndex, OrNull<const void* const*> defaults, const ArgumentRecord* outputs,
                     const DSTM* typeMap);

// Reads one value. The rest of the text is stored as by StoreRestOfString.
MgErr FormatStrip(int32_t length, const uint8_t* text, const DSTM* typeMap, int32_t typeIndex, OrNull<const void*> byDefault,
                  OrNull<void*> output, int32_t formatLength, const uint8_t* formatOrDefault, void* rest, Bool32 restByReference);

// PrintValues and ReadValues are shared by the nodes for strings and those for files. Both check the program's format first.
[[nodiscard]] MgErr PrintValues(OrNull<LStrHandle> format, int32_t count, OrNull<int32_t*> failIndex, OrNull<const ArgumentRecord*> records,
                                OrNull<const DSTM*> typeMap, bool toFile, std::string* textInOut);
// *used receives the number of bytes read.
[[nodiscard]] MgErr ReadValues(OrNull<LStrHandle> format, const FormatArguments& outputs, OrNull<const void* const*> defaults, std::string_view text,
                               bool fromFile, OrNull<int32_t*> failIndex, int32_t* used);
