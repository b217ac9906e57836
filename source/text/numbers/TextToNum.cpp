#include "text/numbers/TextToNum.h"
#include "text/strings/CString.h"
#include "core/FloatingPointSupport.h"
#include "text/numbers/KCode.h"
#include "text/numbers/NumberScan.h"
#include <charconv>
#include <cstdlib>

namespace {

constexpr int32_t kLongestNumberText = 1000;
constexpr int32_t kLongestPrefix = 2;

double ParseDouble(const char* text, const char* end)
{
    double value = 0;
    text += *text == '+';
    // The C library tells too small from too large.
    if (std::from_chars(text, end, value).ec == std::errc::result_out_of_range)
        return std::strtod(text, nullptr);
    return value;
}

// Moves the cursor behind a number, and gives its value.
bool ReadReal(TextCursor& cursor, uint8_t decimalPoint, double* value)
{
    const int32_t start = cursor.Position();
    char sign;
    if (!SkipRealNumber(cursor, decimalPoint, &sign))
        return false;
    *value = TextToFloat64(cursor.At(start), cursor.Position() - start, decimalPoint);
    return true;
}

// Whether nothing but blanks follows.
bool EndsHere(TextCursor& cursor)
{
    SkipBlanks(cursor);
    return cursor.IsAtEnd();
}

// The end of a number that has an SI prefix directly behind it, or null.
const uint8_t* FindPrefixedEnd(const uint8_t* text, int32_t length, uint8_t decimalPoint)
{
    TextCursor cursor(text, length);
    SkipBlanks(cursor);
    SkipSign(cursor);
    SkipBlanks(cursor);
    const uint8_t* prefix = SkipDecimal(cursor, decimalPoint) ? text + cursor.Position() : text + length;
    return prefix < text + length && MatchSIPrefix(&prefix, text + length) >= 0 ? prefix : nullptr;
}

struct Complex { double real, imaginary; };

// 1 when the whole text was one complex number.
int32_t ReadComplex(TextCursor cursor, uint8_t decimalPoint, Complex* z)
{
    *z = {gENaN, 0};
    if (!ReadReal(cursor, decimalPoint, &z->real))
        return 0;
    if (EndsHere(cursor))
        return 1;
    if (SkipCharacter(cursor, 'i')) {
        *z = {0, z->real};
        return EndsHere(cursor);
    }

    const bool polar = SkipWord(cursor, "arg");
    SkipBlanks(cursor);
    SkipCharacter(cursor, '+');
    SkipBlanks(cursor);
    const bool negative = SkipCharacter(cursor, '-');
    if (!ReadReal(cursor, decimalPoint, &z->imaginary)) {
        z->imaginary = gENaN;
        return 0;
    }
    if (negative)
        z->imaginary = -z->imaginary;
    SkipBlanks(cursor);
    const bool closed = polar || SkipCharacter(cursor, 'i');
    if (polar)
        PolarToRectangular(&z->real, &z->imaginary);
    return EndsHere(cursor) && closed;
}

int32_t ReadFloat(TextCursor cursor, uint8_t decimalPoint, double* value)
{
    *value = gENaN;
    return ReadReal(cursor, decimalPoint, value) && EndsHere(cursor);
}

int32_t ReadNumber(const void* text, int32_t length, int32_t numType, void* value, int16_t* kCode,
                   uint8_t decimalPoint, bool readPrefixes)
{
    if (!text)
        return 0;
    Complex unused;
    if (!value)
        value = &unused;
    int32_t numClass = NumClass(numType);
    KCodeParts format = SplitKCode(*kCode);
    if (format.kind == kRelTimeClass || format.kind == kAbsTimeClass) {
        if (numClass != kComplex)
            return 0;
        *kCode = FixedKCode(format.value <= kMaxKCodePrecision ? format.value : 0);
    }

    char rewritten[1024];
    if (readPrefixes) {
        auto rewrite = numClass == kComplex ? ComplexPrefixToExponent : PrefixToExponent;
        if (int32_t newLength = rewrite(text, length, rewritten, sizeof rewritten, decimalPoint)) {
            text = rewritten;
            length = newLength;
        }
    }

    const TextCursor start(text, length);
    if (numClass == kComplex) {
        Complex z;
        int32_t isWhole = ReadComplex(start, decimalPoint, &z);
        ConvertNum(cX, &z, numType, value);
        return isWhole;
    }
    bool isIntegerFormat = *kCode >= kDecimalKCode && *kCode <= kBinaryKCode;
    if (numClass != kFloat || isIntegerFormat)
        return StringToNumByKCode(kCode, text, length, numType, value);
    double x;
    int32_t isWhole = ReadFloat(start, decimalPoint, &x);
    ConvertNum(fX, &x, numType, value);
    return isWhole;
}

}  // namespace

const uint8_t* ScanNumberSyntax(const void* text, int32_t length, uint8_t decimalPoint)
{
    TextCursor cursor(text, length);
    char sign;
    SkipRealNumber(cursor, decimalPoint, &sign);
    return static_cast<const uint8_t*>(text) + cursor.Position();
}

int32_t ScanNumberSyntaxInStream(ByteStream& stream, int32_t length, uint8_t decimalPoint, int32_t* negative)
{
    ByteStreamIterator at(stream);
    StreamCursor cursor(at, length);
    char sign;
    SkipRealNumber(cursor, decimalPoint, &sign);
    if (negative)
        *negative = sign == '-';
    int32_t numberLength = cursor.Position();
    cursor.MoveTo(0);
    return numberLength;
}

double TextToFloat64(const void* text, int32_t length, uint8_t decimalPoint)
{
    char number[kLongestNumberText + 1];
    char* end = number;
    const uint8_t* from = static_cast<const uint8_t*>(text);
    const uint8_t* stop = from + Min(length, kLongestNumberText);
    for (; from < stop && *from; from++) {
        // Blanks may follow a sign and the e of an exponent; behind a digit one ends the number.
        if (*from == ' ' && (end == number || !(IsDecimalDigit(end[-1]) || end[-1] == '.')))
            continue;
        *end++ = *from == decimalPoint ? '.' : char(*from);
    }
    *end = 0;
    return ParseDouble(number, end);
}

double SciTextToFloat64(const uint8_t** cursor, int32_t length, uint8_t decimalPoint, int32_t allowPrefix)
{
    double value = 0;
    if (const uint8_t* end = allowPrefix ? FindPrefixedEnd(*cursor, length, decimalPoint) : nullptr) {
        char number[kLongestNumberText + 8];
        int32_t numberLength = PrefixToExponent(*cursor, int32_t(end - *cursor), number, sizeof number, decimalPoint);
        if (numberLength) {
            *cursor = end;
            return TextToFloat64(number, numberLength, decimalPoint);
        }
    }
    TextCursor number(*cursor, length);
    ReadReal(number, decimalPoint, &value);
    *cursor += number.Position();
    return value;
}

void SciStrToNum(const uint8_t** cursor, int32_t length, int32_t typeAndFlags, void* value, uint8_t decimalPoint)
{
    double x = SciTextToFloat64(cursor, length, decimalPoint, typeAndFlags >> 16);
    ConvertNum(fX, &x, typeAndFlags & 0xFFFF, value);
}

void RTSciStrToNum(const uint8_t** cursor, int32_t length, int32_t useLocaleDecimalPoint, int32_t typeAndFlags,
                   void* value)
{
    SciStrToNum(cursor, length, typeAndFlags, value, useLocaleDecimalPoint ? GetDecimalPoint() : '.');
}

MgErr SciStreamToNum(ByteStream& stream, int32_t length, int32_t typeAndFlags, void* value, uint8_t decimalPoint)
{
    MgErr err = kNoErr;
    double x = 0;
    length = Min(length, stream.Remaining());
    int32_t taken = ScanNumberSyntaxInStream(stream, length, decimalPoint, nullptr);
    if (taken) {
        // What follows a prefix decides whether it is one.
        taken = Min(taken + kLongestPrefix + 1, length);
        const uint8_t* text = stream.MakeCharBuf(taken);
        if (text) {
            const uint8_t* cursor = text;
            x = SciTextToFloat64(&cursor, taken, decimalPoint, typeAndFlags >> 16);
            int32_t left = int32_t(text + taken - cursor);
            stream.KillCharBuf();
            err = left ? stream.Move(-left) : kNoErr;
        } else {
            err = kMemErr;
        }
    }
    ConvertNum(fX, &x, typeAndFlags & 0xFFFF, value);
    return err;
}

int32_t NarrowStringToNumCore(const void* text, int32_t length, int32_t numType, void* value, int16_t* kCode,
                              uint8_t decimalPoint)
{
    return ReadNumber(text, length, numType, value, kCode, decimalPoint, *kCode != kHexKCode);
}

int32_t TextToNum(const void* text, int32_t length, int32_t numType, void* value, int16_t kCode)
{
    return NarrowStringToNumCore(text, length, numType, value, &kCode, GetDecimalPoint());
}

int32_t TextToNumWithMode(const void* text, int32_t length, int32_t numType, void* value, int16_t kCode, int32_t mode,
                          uint8_t decimalPoint)
{
    constexpr int32_t kReadPrefixes = 100;
    return ReadNumber(text, length, numType, value, &kCode, decimalPoint, mode == kReadPrefixes || kCode != kHexKCode);
}
