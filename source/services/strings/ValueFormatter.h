// Values as text under a format string (FormatLanguage.h).
#pragma once
#include "services/strings/FormatArguments.h"

// Appends the text, which takes less than 1 GB: else kMemErr. The format must go with the arguments as CheckFormatString says.
// Line ends in strings that go to a file become the system's.
[[nodiscard]] MgErr FormatValues(const FormatArguments& arguments, const FormatParts& format, bool toFile, std::string* textInOut);  // format: one that CheckFormatString takes
// A single value, under any format: the first conversion takes it, and a letter that doesn't go with its type its usual form.
[[nodiscard]] MgErr FormatValue(const TDR& type, OrNull<const void*> datum, std::string_view format, std::string* textInOut);
