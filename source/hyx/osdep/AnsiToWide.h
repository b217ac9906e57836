// Between bytes in the system's code page and UTF-16, through the target's routines where they exist;
// without them each byte is the character of the same number.
#pragma once
#include "hyx/Forward.h"

namespace fq::hyx::osdep {

// The result ends with a 0, at which outLast points; the caller frees outFirst with delete[]. Both are
// written on success only. PosixError: the target's routine failed. exception::InvalidLocale: there is
// none, and the locale is neither "" nor "US-ASCII".
// locale: "" or "US-ASCII"; others throw.
void AnsiToWide(const char* first, const char* last, const char* locale, char16_t*& newFirst, char16_t*& newLast);
void WideToAnsi(const char16_t* first, const char16_t* last, const char* locale, char*& newFirst, char*& newLast);

}  // namespace fq::hyx::osdep
