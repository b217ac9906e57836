// Converts between bytes in the system's code page and UTF-16. Uses the target's routines if they exist.
// Without them each byte becomes the character with the same number.
#pragma once
#include "hyx/Forward.h"

namespace fq::hyx::osdep {

// The result ends with a 0, to which the last parameter points. The caller frees the result with delete[].
// Both outputs are only set on success. Throws PosixError if the target's routine fails. Throws
// exception::InvalidLocale if the target has no such routine and the locale is neither "" nor "US-ASCII".
void AnsiToWide(const char* first, const char* last, const char* locale, char16_t*& newFirst, char16_t*& newLast);
void WideToAnsi(const char16_t* first, const char16_t* last, const char* locale, char*& newFirst, char*& newLast);

}  // namespace fq::hyx::osdep
