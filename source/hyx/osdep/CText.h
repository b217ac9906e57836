// Texts that C interfaces take and give.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

namespace fq::hyx::osdep {

// A copy with its length in the 32 bits before it, which fq::hyx::FreeArray frees. Null for null.
char16_t* AllocCountedString(OrNull<const char16_t*> text);

// The first word of the text, which is cut behind it.
OUTSIDE_API char* TruncateAtFirstWord(char* textInOut);

}  // namespace fq::hyx::osdep
