#include "core/SmallHelpers.h"
#include "hyx/Exception.h"
#include "hyx/osdep/NumberText.h"
#include <algorithm>
#include <string_view>

namespace fq::hyx::osdep {

static constexpr char kStringToIntegerFile[] = "fq/hyx/osdep/StringToInteger";

// Skips blanks, sign and prefix. Returns the digits and all text after them.
static std::u16string_view SkipToDigits(std::u16string_view text, uint32_t radix, bool& negative)
{
    text.remove_prefix(std::min(text.find_first_not_of(u" \t\r\n"), text.size()));
    negative = text.starts_with(u'-');
    if (negative || text.starts_with(u'+'))
        text.remove_prefix(1);
    if (radix == 16 && text.size() > 2 && (text.starts_with(u"0x") || text.starts_with(u"0X")))
        text.remove_prefix(2);
    return text;
}

template <class Unsigned> Unsigned StringToInteger(const WString& text, uint32_t radix, bool& negative)
{
    if (radix < 2 || radix > 36)
        throw exception::UnableToConvert(kStringToIntegerFile, 25);
    Unsigned value = 0;
    for (char16_t c : SkipToDigits(text.view(), radix, negative)) {
        uint32_t digit = DigitValue(c);
        if (digit >= radix)
            break;
        if (__builtin_mul_overflow(value, radix, &value) || __builtin_add_overflow(value, digit, &value))
            throw exception::UnableToConvert(kStringToIntegerFile, 81);
    }
    return value;
}
template uint32_t StringToInteger(const WString&, uint32_t, bool&);
template uint64_t StringToInteger(const WString&, uint32_t, bool&);

uint32_t StringToUInt32(const WString& text, uint32_t radix)
{
    bool negative = false;
    uint32_t value = StringToInteger<uint32_t>(text, radix, negative);
    return negative && radix == 10 ? -value : value;
}

int32_t StringToInt32(const WString& text, uint32_t radix)
{
    bool negative = false;
    int32_t value = int32_t(StringToInteger<uint32_t>(text, radix, negative));
    if (radix != 10)
        return value;
    value = negative ? int32_t(-uint32_t(value)) : value;
    if ((value < 0) != negative)
        throw exception::UnableToConvert(kStringToIntegerFile, 156);
    return value;
}

}  // namespace fq::hyx::osdep
