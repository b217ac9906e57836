/*
 * Formats a number with a given count of significant digits, and can drop the zeros that end its
 * fraction. FormatNumberRefined splits a complex number into two parts, and FormatOnePart handles
 * each part or a real number. With significant digits, PrintSignificant rounds the number first,
 * because only the rounded exponent tells how many digits belong behind the point. TrimZeros then
 * works on the finished text, whichever way it was made.
 */
#include "services/strings/RefinedNumbers.h"
#include "text/numbers/FloatClass.h"
#include "text/numbers/KCode.h"
#include "text/numbers/NumToText.h"
#include "text/numbers/NumericSupport.h"
#include "text/numbers/TextToNum.h"
#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>

static std::string Print(OrNull<const void*> value, NumType numType, KCode kCode, uint8_t decimalPoint, OrNull<int32_t*> exponent)
{
    char text[1024];
    const int32_t length = NumToTextEx(value, numType, &kCode, text, sizeof text, decimalPoint, exponent);
    return {text, size_t(length)};
}

// A real number, rounded to `count` digits.
struct RoundedNumber {
    // x must be finite, since the text of an infinity has no exponent to read; FormatOnePart sees
    // to that. With a count of 2, 1234 is written as "1.2e+03", which gives the digits "12", the
    // exponent 3 and the value 1200.
    RoundedNumber(double x, int32_t count)
    {
        char text[128];
        char* const end = std::to_chars(text, text + sizeof text - 1, x, std::chars_format::scientific, count - 1).ptr;
        *end = 0;
        char* const mark = std::find(text, end, 'e');
        isNegative = *text == '-';
        std::copy_if(text, mark, std::back_inserter(digits), [](char c) { return c >= '0' && c <= '9'; });
        exponent = std::atoi(mark + 1);
        value = TextToFloat64(text, int32_t(end - text), '.');
    }

    std::string digits;
    int32_t exponent;
    bool isNegative;
    double value;
};

static std::string PrintSignificant(double x, KCode kCode, int32_t precision, uint8_t decimalPoint, OrNull<int32_t*> exponent)
{
    const int32_t count = std::clamp<int32_t>(precision, 1, kMaxKCodePrecision);
    const RoundedNumber rounded(x, count);
    const KCodeClasses kind = KCodeClass(kCode);
    if (kind == kScientificClass)
        return Print(&x, fD, ScientificKCode(count - 1), decimalPoint, nullptr);
    if (kind == kFixedClass) {
        // Uses the exponent after rounding: 9.96 with two digits becomes 10, so none go behind the
        // point. The exponent of 9.96 itself would give "10.0", one digit too many.
        const int32_t behind = count - 1 - rounded.exponent;
        if (behind >= 0)
            return Print(&x, fD, FixedKCode(std::min<int32_t>(behind, kMaxKCodePrecision)), decimalPoint, nullptr);
        // Fixed format can't round in front of the point, so the zeros are added here: 1234 with
        // two digits is "12" and "00".
        return (rounded.isNegative ? "-" : "") + rounded.digits + std::string(size_t(-behind), '0');
    }
    const int32_t shared = exponent && *exponent != kNoSIPrefix ? *exponent : 0;
    // One to three digits stand in front of the point. Adding 3 corrects the negative remainder of
    // a negative exponent: -4 gives 2 and so three digits, as in 120E-6.
    const int32_t before = ((rounded.exponent + shared) % 3 + 3) % 3 + 1;
    // Prints the rounded value, as the digits in front of the point may exceed the count: 123456
    // with two digits must give 120E3, not 123E3.
    return Print(&rounded.value, fD, int16_t(kind + std::clamp(count - before, 0, 30)), decimalPoint, exponent);
}

// Removes zeros at the end of the fraction. Digits belong to the fraction only if they directly follow the decimal point.
static void TrimZeros(std::string* text, uint8_t decimalPoint)
{
    const size_t point = text->find(char(decimalPoint));
    if (point == text->npos)
        return;
    const size_t end = std::min(text->find_first_not_of("0123456789", point + 1), text->size());
    size_t kept = end;
    while (kept > point + 1 && (*text)[kept - 1] == '0')
        kept--;
    // If no digit of the fraction is left, the point goes too: "2.000E3" becomes "2E3", while
    // "1.500E3" becomes "1.5E3".
    kept -= kept == point + 1;
    text->erase(kept, end - kept);
}

static std::string FormatOnePart(OrNull<const void*> value, NumType numType, KCode kCode, int32_t precision, bool significantDigits, bool trimZeros,
                                 uint8_t decimalPoint, OrNull<int32_t*> exponent)
{
    double x;
    ConvertNum(numType, value, fD, &x);
    // Infinities and NaN have no digits to round or trim.
    if (!std::isfinite(x))
        return Print(value, numType, kCode, decimalPoint, nullptr);
    // Without significant digits, the value is printed in its own type, so one more precise than a
    // double isn't cut to x.
    std::string text = significantDigits ? PrintSignificant(x, kCode, precision, decimalPoint, exponent)
                                         : Print(value, numType, kCode, decimalPoint, exponent);
    if (trimZeros)
        TrimZeros(&text, decimalPoint);
    return text;
}

std::string FormatNumberRefined(const void* value, NumType numType, KCode kCode, int32_t precision, bool significantDigits,
                                bool trimZeros, uint8_t decimalPoint, OrNull<int32_t*> exponentInOut)
{
    if (NumClass(numType) != kComplex)
        return FormatOnePart(value, numType, kCode, precision, significantDigits, trimZeros, decimalPoint, exponentInOut);
    // The two parts may need different exponents, so each one is printed with its own.
    const int32_t part = ComplexPartType(numType);
    const auto format = [&](const void* of) {
        return FormatOnePart(of, NumType(part), kCode, precision, significantDigits, trimZeros, decimalPoint, nullptr);
    };
    // The second part is formatted first because its sign decides what joins the two: 1 and -2
    // give "1 -2 i", 1 and 2 give "1 +2 i". The caller's exponent is neither read nor changed for
    // complex numbers.
    const std::string second = format(static_cast<const uint8_t*>(value) + NumSize(part));
    return format(value) + (second[0] == '-' ? " " : " +") + second + " i";
}
