// A text for any datum in one piece, with as many levels of what lies inside as asked for.
#pragma once
#include "types/core/descriptors/TDR.h"
#include <string>

// What is deeper than that becomes "{...}", or nothing. After an error the text ends there.
[[nodiscard]] MgErr AppendDataAsText(std::string* text, const TDR& type, const void* data, int32_t maxDepth);

// The printer's text for types that have no node of their own.
[[nodiscard]] MgErr JQVariantStyleUnknownTDRHandler(const TDR& type, const void* data, std::string* textInOut);
