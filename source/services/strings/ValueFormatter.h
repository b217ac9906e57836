// Formats values as text with a format string (FormatLanguage.h).
#pragma once
#include "services/strings/FormatArguments.h"

// Appends the formatted values. CheckFormatString must have accepted the format for these arguments. Returns kMemErr if the
// text reaches 1 GB. With toFile, line ends in strings are converted to the system's.
[[nodiscard]] MgErr FormatValues(const FormatArguments& arguments, const FormatParts& format, bool toFile, std::string* textInOut);
// Formats a single value with any format. The first conversion of the format takes the value; if its letter doesn't suit the
// type, the value takes its usual form.
[[nodiscard]] MgErr FormatValue(const TDR& type, OrNull<const void*> datum, std::string_view format, std::string* textInOut);
