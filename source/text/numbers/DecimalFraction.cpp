// Fractions of a second as decimal digits, and back.
#include "text/strings/JQSubString.h"
#include "text/times/TimeManager.h"
#include <algorithm>
#include <cctype>
#include <cmath>

// The values 0.0 to 0.9, as fractions of 2^64.
static constexpr uint64_t kDecBase2[10] = {
    0,
    0x1999'9999'9999'999A, 0x3333'3333'3333'3333, 0x4CCC'CCCC'CCCC'CCCD,
    0x6666'6666'6666'6666, 0x8000'0000'0000'0000, 0x9999'9999'9999'999A,
    0xB333'3333'3333'3333, 0xCCCC'CCCC'CCCC'CCCD, 0xE666'6666'6666'6666,
};

// Rounds a fraction to so many digits. The rounding is coarse, but must not change: programs compare the texts with stored ones.
static uint64_t RoundForDigits(uint64_t fraction, int32_t digits)
{
    const int32_t bits = int32_t(digits / std::log10(2.0));
    const uint64_t addend = bits < 64 ? uint64_t(1) << 63 >> bits : 0;
    return fraction + addend < fraction ? fraction : fraction + addend;
}

MgErr FractionToDecimalDigits(uint64_t fraction, int32_t digits, JQSubString* text)
{
    if (!text || digits < 0 || digits > INT32_MAX - 2)
        return kArgErr;
    if (const MgErr err = text->Resize(digits + 2))
        return err;
    text->dataPtr[0] = '0';
    text->dataPtr[1] = GetDecimalPoint();
    fraction = RoundForDigits(fraction, digits);
    for (int32_t i = 0; i < digits; ++i) {
        const uint64_t* digit = std::upper_bound(kDecBase2, std::end(kDecBase2), fraction) - 1;
        text->dataPtr[2 + i] = uint8_t('0' + (digit - kDecBase2));
        fraction = (fraction - *digit) * 10;
    }
    return kNoErr;
}

int32_t ParseDecimalFraction(const uint8_t** cursor, const uint8_t* end, OrNull<uint64_t*> fraction)
{
    const uint8_t* first = std::find_if_not(*cursor, end, isspace);
    if (end - first < 2 || *first != GetDecimalPoint() || !IsDigit(first[1]))
        return 1;
    const uint8_t* last = std::find_if_not(++first, end, IsDigit);
    *cursor = last;
    uint64_t sum = 0;
    while (last != first)
        sum = sum / 10 + kDecBase2[*--last - '0'];
    if (fraction)
        *fraction = sum;
    return 0;
}
