#include "text/numbers/NumToText.h"
#include "core/DebugStream.h"
#include "text/strings/CString.h"
#include "text/numbers/KCode.h"
#include "text/numbers/NumericSupport.h"
#include "text/numbers/SIPrefix.h"
#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <string_view>

// The printing functions in this file write to `to` and return the end of the text. They write to a buffer that is large enough
// for the longest number; the length is checked only when the text is copied to the caller's buffer.

namespace {

// A double has up to 309 digits; the longest format adds a sign, a decimal point and 63 digits.
constexpr int32_t kLongestNumber = 384;
constexpr int32_t kLargestSIExponent = 24;

char* Put(char* to, std::string_view text)
{
    return std::copy(text.begin(), text.end(), to);
}

char* PutExponent(char* to, int32_t exponent)
{
    *to++ = 'E';
    *to++ = exponent < 0 ? '-' : '+';
    return std::to_chars(to, to + 8, Abs(exponent)).ptr;
}

double ToDouble(NumType type, const void* value)
{
    double x;
    if (type == fD)  // by far the most common type
        std::memcpy(&x, value, sizeof x);
    else
        ConvertNum(type, value, fD, &x);
    return x;
}

// -- Integers

char* PrintInteger(char* to, int32_t type, const void* value, int32_t base, bool isSigned)
{
    // Read as unsigned, an integer keeps the width of its own type.
    NumType readAs = !isSigned && NumClass(type) == kSignedInt ? NumType(type + (uB - iB)) : NumType(type);
    bool isLong = NumSize(type) == 8;
    int64_t wide;
    if (NumSize(type) == 4)  // by far the most common size
        std::memcpy(&wide, value, 4);
    else
        ConvertNum(readAs, value, isLong ? iQ : iL, &wide);
    return to + IntToStr(&wide, to, kLongestNumber, base, isSigned, isLong ? iQ : iL);
}

char* PrintIntegerFormat(char* to, NumType type, const void* value, int32_t kCode)
{
    int64_t converted;
    if (NumClass(type) > kUnsignedInt) {
        bool isDecimal = kCode <= kUnsignedKCode;
        NumType integerType = isDecimal ? (kCode == kDecimalKCode ? iL : uL) : ToDouble(type, value) < 0 ? iQ : uQ;
        ConvertNum(type, value, integerType, &converted);
        value = &converted;
        type = integerType;
    }
    static constexpr uint8_t kBases[] = {10, 10, 16, 8, 2};
    bool isSigned = kCode == kDecimalKCode && NumClass(type) == kSignedInt;
    return PrintInteger(to, type, value, kBases[kCode - kDecimalKCode], isSigned);
}

// Shortens the digits to `count`, or fills them up with zeros. If rounding carries out of the first digit, the exponent grows by 1.
void RoundDigits(char* digits, int32_t length, int32_t count, int32_t* exponent)
{
    if (length <= count) {
        std::fill(digits + length, digits + count, '0');
        return;
    }
    if (digits[count] < '5')
        return;
    int32_t i = count - 1;
    for (; i >= 0 && digits[i] == '9'; i--)
        digits[i] = '0';
    if (i >= 0) {
        digits[i]++;
    } else {
        digits[0] = '1';
        ++*exponent;
    }
}

// Prints the digits of a 64-bit integer without converting it to a double, which can't hold all of them.
char* PrintLongInteger(char* to, NumType type, const void* value, KCodeParts format)
{
    char* end = PrintInteger(to, type, value, 10, type == iQ);
    if (format.kind == kFixedClass) {
        if (format.value)
            *end++ = '.';
        return std::fill_n(end, format.value, '0');
    }
    char* first = to + (*to == '-');
    int32_t exponent = int32_t(end - first) - 1;
    RoundDigits(first, exponent + 1, format.value + 1, &exponent);
    end = first + format.value + 1;
    if (format.value) {
        std::copy_backward(first + 1, end, end + 1);
        first[1] = '.';
        end++;
    }
    return PutExponent(end, exponent);
}

// -- Real numbers

// Shortens an exponent such as "e+03" to "E+3".
char* ShortenExponent(char* start, char* end)
{
    char* mark = std::find(std::max(start, end - 5), end, 'e');
    *mark = 'E';
    char* digits = mark + 2;
    char* kept = digits;
    while (*kept == '0' && kept < end - 1)
        kept++;
    return std::copy(kept, end, digits);
}

char* PrintDouble(char* to, double x, KCodeParts format)
{
    if (!std::isfinite(x))
        return Put(to, std::isnan(x) ? "NaN" : x < 0 ? "-Inf" : "Inf");
    bool scientific = format.kind == kScientificClass;
    auto notation = scientific ? std::chars_format::scientific : std::chars_format::fixed;
    char* end = std::to_chars(to, to + kLongestNumber, x, notation, format.value).ptr;
    return scientific ? ShortenExponent(to, end) : end;
}

// Prints a number in fixed or scientific notation.
char* PrintPlain(char* to, NumType type, const void* value, KCodeParts format)
{
    if (type == iQ || type == uQ)
        return PrintLongInteger(to, type, value, format);
    return PrintDouble(to, ToDouble(type, value), format);
}

// -- Engineering and SI notation: the exponent is a multiple of 3

// A number in scientific notation, split into mantissa and exponent. Infinity and NaN have no exponent.
struct Scientific {
    Scientific(NumType type, const void* value, int32_t digits)
    {
        char* end = PrintPlain(text, type, value, {kScientificClass, digits});
        char* mark = std::find(text, end, 'E');
        length = int32_t(end - text);
        mantissaLength = int32_t(mark - text);
        if (HasExponent())
            std::from_chars(mark[1] == '+' ? mark + 2 : mark + 1, end, exponent);
    }
    bool HasExponent() const { return mantissaLength < length; }

    char text[kLongestNumber];
    int32_t length, mantissaLength;
    int32_t exponent = 0;
};

int32_t DigitsToMove(int32_t exponent) { return (exponent % 3 + 3) % 3; }

// Writes the sign, the first digit and `moved` more digits before the decimal point, and `digits` digits after it.
char* PutMantissa(char* to, const Scientific& number, int32_t moved, int32_t digits)
{
    const char* from = number.text;
    if (*from == '-')
        *to++ = *from++;
    *to++ = *from++;
    from += *from == '.';
    const char* end = number.text + number.mantissaLength;
    auto put = [&](int32_t count) {
        while (count--)
            *to++ = from < end ? *from++ : '0';
    };
    put(moved);
    if (digits)
        *to++ = '.';
    put(digits);
    return to;
}

char* PrintEngineering(char* to, NumType type, const void* value, KCodeParts format, OrNull<int32_t*> shared)
{
    bool siPrefix = format.kind == kSIPrefixClass;
    if (shared && *shared == kNoSIPrefix) {
        shared = nullptr;
        siPrefix = false;
    }
    int32_t offset = shared ? *shared : 0;
    Scientific number(type, value, format.value + 2);
    if (!number.HasExponent())
        return Put(to, {number.text, size_t(number.length)});

    int32_t moved = DigitsToMove(number.exponent + offset);
    if (moved < 2) {  // prints again with fewer digits: rounding the text a second time could be wrong
        number = Scientific(type, value, format.value + moved);
        moved = DigitsToMove(number.exponent + offset);
    }
    int32_t exponent = number.exponent + offset - moved;
    to = PutMantissa(to, number, moved, format.value);
    if (shared) {
        *shared = exponent;
        return to;
    }
    if (siPrefix && Abs(exponent) <= kLargestSIExponent)
        return Put(to, SIPrefixText(exponent));
    return PutExponent(to, exponent);
}

char* PrintPart(char* to, NumType type, const void* value, KCodeParts format, OrNull<int32_t*> shared)
{
    bool plain = format.kind == kFixedClass || format.kind == kScientificClass;
    return plain ? PrintPlain(to, type, value, format) : PrintEngineering(to, type, value, format, shared);
}

// -- Complex numbers

char* PrintPair(char* to, int32_t part, const uint8_t* value, KCodeParts format, OrNull<int32_t*> shared, bool polar)
{
    int32_t entry = shared ? *shared : 0;
    char* end = PrintPart(to, NumType(part), value, format, shared);
    int32_t chosen = shared ? *shared : 0;
    if (shared)
        *shared = entry;
    char second[kLongestNumber];
    char* secondEnd = PrintPart(second, NumType(part), value + NumSize(part), format, shared);
    if (shared && *shared != chosen) {  // the parts need different exponents, so none is shared
        *shared = entry;
        return PrintPair(to, part, value, format, nullptr, polar);
    }
    end = Put(end, polar ? " arg " : *second == '-' ? " " : " +");
    end = std::copy(second, secondEnd, end);
    return polar ? end : Put(end, " i");
}

struct DoublePair { double first, second; };

DoublePair ToPolar(NumType type, OrNull<const void*> value)
{
    DoublePair z;
    ConvertNum(type, value, cD, &z);
    return {std::hypot(z.first, z.second), std::atan2(z.second, z.first)};
}

// -- Choosing

// Prints a real or complex number. `size` is that of the caller's buffer: if fixed notation
// would be too long for it, scientific notation is used.
char* PrintReal(char* to, NumType type, const void* value, KCode kCode, int32_t size, OrNull<int32_t*> shared)
{
    bool isComplex = NumClass(type) == kComplex;
    KCodeParts format = SplitKCode(kCode);
    bool polar = isComplex && format.kind == kPolarClass;
    DoublePair converted;
    if (polar) {
        DoublePair z = ToPolar(type, value);
        ConvertNum(cD, &z, type, &converted);
        value = &converted;
        format = SplitKCode(int16_t(format.value));
    }
    if (format.kind == kRelTimeClass || format.kind == kAbsTimeClass) {
        if (!isComplex)
            return to;
        format = {kFixedClass, format.value <= kMaxKCodePrecision ? format.value : 0};
    }
    if (format.kind == kPolarClass || (format.kind >= kDecimalKCode && format.kind <= kBinaryKCode)) {
        DBG_REPORT(kDWarn, "Bad KCode:" << kCode << " in NumToTextExtT");
        format = {kFixedClass, 2};
    }
    const auto print = [&] {
        return isComplex ? PrintPair(to, ComplexPartType(type), static_cast<const uint8_t*>(value), format, shared, polar)
                         : PrintPart(to, type, value, format, shared);
    };
    if (format.kind == kFixedClass) {
        char* const end = FitsFixedNotation(value, type, size - format.value - 3, 1) ? print() : nullptr;
        if (end && end - to < size)
            return end;
        format = {kScientificClass, Min(format.value, kMaxKCodePrecision - 1)};
    }
    return print();
}

bool IsIntegerFormat(KCode kCode) { return kCode >= kDecimalKCode && kCode <= kBinaryKCode; }

char* PrintNumber(char* to, NumType type, OrNull<const void*> value, KCode kCode, int32_t size, OrNull<int32_t*> shared)
{
    bool isInteger = IsIntegerFormat(kCode);
    if (!value)
        return Put(to, NumClass(type) == kComplex && !isInteger ? "0 + 0i" : "0");
    if (NumClass(type) != kNotNumeric)
        return isInteger ? PrintIntegerFormat(to, type, value, kCode) : PrintReal(to, type, value, kCode, size, shared);
    if (kCode >= kHexKCode && kCode <= kBinaryKCode)
        DBG_REPORT(kDWarn, "Complex number can't be shown in bin/hex/oct");
    else
        DBG_REPORT(kDAbort, "unsupported type in NumToText");
    return to;
}

// Returns the absolute value of the power of ten, rounded towards 0. It is about the number of
// digits before the decimal point, or of zeros after it.
int32_t Magnitude(double x) { return x == 0 ? 1 : Abs(int32_t(std::log10(std::fabs(x)))); }

}  // namespace

bool FitsFixedNotation(OrNull<const void*> value, NumType numType, int32_t width, double least)
{
    if (!value)
        return true;
    numType = NumType(numType & 15);
    bool isComplex = NumClass(numType) == kComplex;
    DoublePair z{};
    if (isComplex)
        ConvertNum(numType, value, cD, &z);
    else
        z.first = ToDouble(numType, value);
    double size = std::fabs(z.first);
    if (!isComplex && width > 16 && size < 1e15 && (size > 1e-15 || size == 0))
        return true;  // most numbers end here, without computing a logarithm
    if (std::isnan(z.first) || std::isnan(z.second))
        return width > 2;
    if (std::isinf(z.first) || std::isinf(z.second))
        return width > 2 && numType != fX && numType != cX;
    int32_t needed = Magnitude(std::max(size, least)) + (z.first < 0);
    if (isComplex)
        needed += 4 + Magnitude(std::max(std::fabs(z.second), least)) + (z.second < 0);
    return needed <= width;
}

int32_t NumToTextEx(OrNull<const void*> value, NumType numType, const KCode* kCode, char* to, int32_t size,
                    uint8_t decimalPoint, OrNull<int32_t*> exponentInOut)
{
    if (size < 1)
        return 0;
    const bool isPlain = IsIntegerFormat(*kCode) && size > kLongestNumber;  // it always fits, and has no decimal point to replace
    char text[2 * kLongestNumber + 8];
    char* const start = isPlain ? to : text;
    char* const end = PrintNumber(start, NumType(numType & 15), value, *kCode, size, exponentInOut);
    int32_t length = int32_t(end - start);
    if (isPlain) {
        *end = 0;
        return length;
    }
    if (length >= size) {
        DBG_REPORT(kDWarn, "buffer overflow");
        length = size - 1;
    }
    for (int32_t i = 0; i < length; i++)
        to[i] = text[i] == '.' ? char(decimalPoint) : text[i];
    to[length] = 0;
    return length;
}

int32_t NumToText(OrNull<const void*> value, NumType numType, KCode kCode, char* to, int32_t size)
{
    return NumToTextEx(value, numType, &kCode, to, size, gDecimalPoint);
}

int32_t IntToStr(const void* value, char* to, int32_t size, int32_t base, Bool32 isSigned, IntegerNumType numType)
{
    if (NumSize(numType) == 8 && NumClass(numType) <= kUnsignedInt) {
        uint64_t bits;
        std::memcpy(&bits, value, sizeof bits);
        return isSigned ? NumToStrI64(int64_t(bits), to, size, base) : NumToStrU64(bits, to, size, base);
    }
    uint32_t bits;
    std::memcpy(&bits, value, sizeof bits);
    return isSigned ? NumToStrI32(int32_t(bits), to, size, base) : NumToStrU32(bits, to, size, base);
}

int32_t MakeIntStr(const void* value, char* to, int32_t size, int32_t base, Bool32 isSigned, IntegerNumType numType)
{
    return IntToStr(value, to, size, base, isSigned, numType);
}

int32_t Int32ToDecStr(int32_t value, char* to, int32_t size) { return NumToStrI32(value, to, size, 10); }
int32_t UInt32ToDecStr(uint32_t value, char* to, int32_t size) { return NumToStrU32(value, to, size, 10); }
