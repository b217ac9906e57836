// Writes any datum as text at once, with a given number of nested levels.
#pragma once
#include "types/core/descriptors/TDR.h"
#include <string>

// Appends the datum. Data nested deeper than maxDepth is written as "{...}" or left out. After an error the text is
// incomplete.
[[nodiscard]] MgErr AppendDataAsText(std::string* text, const TDR& type, const void* data, int32_t maxDepth);

// Writes the text for types that have no node of their own; for TDPrint::SetUnknownTDRHandler.
[[nodiscard]] MgErr JQVariantStyleUnknownTDRHandler(const TDR& type, const void* data, std::string* textInOut);
