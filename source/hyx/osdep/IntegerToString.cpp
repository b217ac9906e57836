/*
 * Writes integers as text in a chosen radix. Division yields the lowest digit first, so the buffer
 * is filled from its end backwards. Signed values are handled as unsigned ones, with the minus
 * sign put in front separately.
 */
#include "hyx/Exception.h"
#include "hyx/osdep/NumberText.h"
#include <array>
#include <limits>

namespace fq::hyx::osdep {

static constexpr char kIntegerToStringFile[] = "fq/hyx/osdep/IntegerToString";

char16_t ConvertDigitToCharacter(uint32_t digit, uint32_t radix)
{
    static constexpr char16_t characterTable[] = u"0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ";
    if (radix < 2 || radix > 36 || digit >= radix)
        throw exception::UnableToConvert(kIntegerToStringFile, 33);
    return characterTable[digit];
}

template <class Unsigned> WString IntegerToString(Unsigned value, uint32_t radix)
{
    // Must come before the loop, where the remainder would divide by 0. ConvertDigitToCharacter
    // rejects the other bad radixes.
    if (!radix)
        throw exception::UnableToConvert(kIntegerToStringFile, 53);
    // One place per bit is enough for radix 2, which needs the most digits.
    std::array<char16_t, std::numeric_limits<Unsigned>::digits> digits;
    char16_t* first = digits.end();
    // Runs at least once, so that 0 gives "0".
    do {
        *--first = ConvertDigitToCharacter(value % radix, radix);
        value /= radix;
    } while (value);
    return WString(first, digits.end());
}
template WString IntegerToString(uint8_t, uint32_t);
template WString IntegerToString(uint16_t, uint32_t);
template WString IntegerToString(uint32_t, uint32_t);
template WString IntegerToString(uint64_t, uint32_t);

void UInt32ToString(WString& text, uint32_t value, uint32_t radix) { text = IntegerToString(value, radix); }

void Int32ToString(WString& text, int32_t value, uint32_t radix)
{
    // Negated as unsigned, because -INT32_MIN doesn't fit into int32_t. In radix 16, -1 gives
    // "FFFFFFFF".
    if (value < 0 && radix == 10)
        text = WString(u"-") + IntegerToString(-uint32_t(value), radix);
    else
        text = IntegerToString(uint32_t(value), radix);
}

}  // namespace fq::hyx::osdep
