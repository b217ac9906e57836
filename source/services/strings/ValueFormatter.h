// Values as text under a format string (FormatLanguage.h).
#pragma once
#include "services/strings/FormatArguments.h"

// Appends the text. The format must go with the arguments as CheckFormatString says, but for a single value: then letters
// that don't go with its type take its usual form. Line ends in strings that go to a file become the system's.
// Throws std::bad_alloc, also when the text would take 1 GB.
[[nodiscard]] MgErr FormatValues(const FormatArguments& arguments, std::string_view format, bool toFile, std::string* text);
