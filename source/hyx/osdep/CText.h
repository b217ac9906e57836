// Helpers for zero-terminated texts.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

namespace fq::hyx::osdep {

// Returns a copy with its length in the 32 bits before the text, or null for null. Free the copy with
// fq::hyx::FreeArray.
char16_t* AllocCountedString(OrNull<const char16_t*> text);

// Cuts the text after its first word and returns that word.
CPP_API char* TruncateAtFirstWord(char* textInOut);

}  // namespace fq::hyx::osdep
