/*
 * Copies UTF-16 texts into blocks that carry their length, and cuts a text down to its first word
 * in place.
 */
#include "hyx/osdep/CText.h"
#include "core/Types.h"
#include "hyx/Memory.h"
#include "hyx/SafeInteger.h"
#include <cstring>
#include <string>

namespace fq::hyx::osdep {

char16_t* AllocCountedString(OrNull<const char16_t*> text)
{
    if (!text)
        return nullptr;
    uint32_t length = std::char_traits<char16_t>::length(text);
    // Includes the terminating 0: a text of 3 characters takes 8 bytes, and the block 12 with its
    // length.
    uint32_t bytes = (SafeInteger(length) + 1).Twice().value();
    auto count = static_cast<uint32_t*>(Allocate((SafeInteger(bytes) + sizeof length).value()));
    *count = length;
    return static_cast<char16_t*>(std::memcpy(count + 1, text, bytes));
}

char* TruncateAtFirstWord(char* textInOut)
{
    textInOut += std::strspn(textInOut, " \t");
    textInOut[std::strcspn(textInOut, " \t")] = 0;
    return textInOut;
}

}  // namespace fq::hyx::osdep
