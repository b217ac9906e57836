#include "text/numbers/TextToNum.h"
#include "text/strings/CString.h"
#include "core/FloatingPointSupport.h"
#include "text/numbers/KCode.h"
#include "text/numbers/NumberScan.h"
#include <charconv>
#include <cstdlib>
#include <memory>
#include <new>

namespace {

constexpr int32_t kLongestPrefix = 2;

// Returns a limit for the length of a text whose SI prefixes are replaced by exponents.
int32_t RewrittenSize(int32_t length) { return 2 * Min(length, INT32_MAX / 4) + 8; }

// Buffer for a changed copy of a number's text. Few texts are long, so most need no memory.
class NumberBuffer {
public:
    explicit NumberBuffer(int32_t size) : m_size(Max(size, 0))
    {
        if (size > int32_t(sizeof m_usual)) {
            m_long.reset(new (std::nothrow) char[size_t(size)]);
            m_size = m_long ? size : 0;
        }
    }
    char* Begin() { return m_long ? m_long.get() : m_usual; }
    int32_t Size() const { return m_size; }  // 0 without memory

private:
    char m_usual[256];
    std::unique_ptr<char[]> m_long;
    int32_t m_size;
};

double ParseDouble(const char* text, const char* end)
{
    double value = 0;
    text += *text == '+';
    // strtod() distinguishes between numbers that are too small and too large; from_chars() doesn't.
    if (std::from_chars(text, end, value).ec == std::errc::result_out_of_range)
        return std::strtod(text, nullptr);
    return value;
}

// Reads a number, and moves the cursor to its end. Returns false if there is none.
bool ReadReal(TextCursor& cursor, uint8_t decimalPoint, double* value)
{
    const int32_t start = cursor.Position();
    char sign;
    if (!SkipRealNumber(cursor, decimalPoint, &sign))
        return false;
    *value = TextToFloat64(cursor.At(start), cursor.Position() - start, decimalPoint);
    return true;
}

// Reads a number that may have an SI prefix. Returns false if there is none.
bool ReadReal(TextCursor& cursor, uint8_t decimalPoint, bool allowPrefix, double* value)
{
    const uint8_t* const start = cursor.At(cursor.Position());
    const uint8_t* end = start;
    const double x = SciTextToFloat64(&end, cursor.Left(), decimalPoint, allowPrefix);
    if (end == start)
        return false;
    cursor.MoveTo(cursor.Position() + int32_t(end - start));
    *value = x;
    return true;
}

// Returns true if only blanks follow. Moves the cursor past them.
bool EndsHere(TextCursor& cursor)
{
    SkipBlanks(cursor);
    return cursor.IsAtEnd();
}

struct Complex { double real, imaginary; };

// Skips the "i" after an imaginary part. Returns false if there is none, or if it is the first letter of a word.
bool SkipImaginaryUnit(TextCursor& cursor)
{
    const int32_t start = cursor.Position();
    SkipBlanks(cursor);
    if (SkipWord(cursor, "i") && !IsAlpha(cursor.Peek()))
        return true;
    cursor.MoveTo(start);
    return false;
}

// Reads a complex number, and moves the cursor as far as it was read. Returns false if a part is wrong or missing.
bool ReadComplex(TextCursor& cursor, uint8_t decimalPoint, bool allowPrefix, Complex* z)
{
    *z = {gENaN, 0};
    if (!ReadReal(cursor, decimalPoint, allowPrefix, &z->real))
        return false;
    if (SkipImaginaryUnit(cursor)) {
        *z = {0, z->real};
        return true;
    }
    const int32_t end = cursor.Position();
    if (EndsHere(cursor)) {
        cursor.MoveTo(end);
        return true;
    }

    const bool polar = SkipWord(cursor, "arg");
    SkipBlanks(cursor);
    SkipCharacter(cursor, '+');
    SkipBlanks(cursor);
    const bool negative = SkipCharacter(cursor, '-');
    if (!ReadReal(cursor, decimalPoint, allowPrefix, &z->imaginary)) {
        z->imaginary = gENaN;
        return false;
    }
    if (negative)
        z->imaginary = -z->imaginary;
    if (polar)
        PolarToRectangular(&z->real, &z->imaginary);
    return polar || SkipImaginaryUnit(cursor);
}

// Returns true if the number that ends at the cursor is, or may be, a part of a complex number.
bool IsPartOfComplex(TextCursor cursor)
{
    if (SkipImaginaryUnit(cursor))
        return true;
    SkipBlanks(cursor);
    return cursor.Peek() == '+' || cursor.Peek() == '-' || SkipWord(cursor, "arg");
}

int32_t ReadFloat(TextCursor cursor, uint8_t decimalPoint, double* value)
{
    *value = gENaN;
    return ReadReal(cursor, decimalPoint, value) && EndsHere(cursor);
}

int32_t ReadNumber(OrNull<const void*> text, int32_t length, NumType numType, OrNull<void*> value, KCode* kCode,
                   uint8_t decimalPoint, bool readPrefixes)
{
    if (!text)
        return 0;
    Complex unused;
    if (!value)
        value = &unused;
    NumTypeClass numClass = NumClass(numType);
    KCodeParts format = SplitKCode(*kCode);
    if (format.kind == kRelTimeClass || format.kind == kAbsTimeClass) {
        if (numClass != kComplex)
            return 0;
        *kCode = FixedKCode(format.value <= kMaxKCodePrecision ? format.value : 0);
    }

    NumberBuffer rewritten(readPrefixes ? RewrittenSize(length) : 0);
    if (readPrefixes) {
        auto rewrite = numClass == kComplex ? ComplexPrefixToExponent : PrefixToExponent;
        if (int32_t newLength = rewrite(text, length, rewritten.Begin(), rewritten.Size(), decimalPoint)) {
            text = rewritten.Begin();
            length = newLength;
        }
    }

    TextCursor start(text, length);
    if (numClass == kComplex) {
        Complex z;
        int32_t isWhole = ReadComplex(start, decimalPoint, 0, &z) && EndsHere(start);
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

int32_t ScanNumberSyntaxInStream(ByteStream& stream, int32_t length, uint8_t decimalPoint, OrNull<Bool32*> negative)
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
    NumberBuffer buffer(length + 1);
    if (!buffer.Size())
        return 0;
    char* const number = buffer.Begin();
    char* end = number;
    const uint8_t* from = static_cast<const uint8_t*>(text);
    const uint8_t* stop = from + buffer.Size() - 1;
    for (; from < stop && *from; from++) {
        // Blanks after a sign or after the "e" of an exponent are skipped. A blank after a digit ends the number.
        if (*from == ' ' && (end == number || !(IsDecimalDigit(end[-1]) || end[-1] == '.')))
            continue;
        *end++ = *from == decimalPoint ? '.' : char(*from);
    }
    *end = 0;
    return ParseDouble(number, end);
}

double SciTextToFloat64(const uint8_t** cursor, int32_t length, uint8_t decimalPoint, Bool32 allowPrefix)
{
    double value = 0;
    if (const uint8_t* end = allowPrefix ? FindPrefixedEnd(*cursor, length, decimalPoint) : nullptr) {
        const int32_t taken = int32_t(end - *cursor);
        NumberBuffer number(RewrittenSize(taken));
        if (int32_t numberLength = PrefixToExponent(*cursor, taken, number.Begin(), number.Size(), decimalPoint)) {
            *cursor = end;
            return TextToFloat64(number.Begin(), numberLength, decimalPoint);
        }
    }
    TextCursor number(*cursor, length);
    ReadReal(number, decimalPoint, &value);
    *cursor += number.Position();
    return value;
}

void SciStrToNum(const uint8_t** cursor, int32_t length, NumTypeWord typeAndFlags, void* value, uint8_t decimalPoint)
{
    double x = SciTextToFloat64(cursor, length, decimalPoint, typeAndFlags >> 16);
    ConvertNum(fX, &x, typeAndFlags & 0xFFFF, value);
}

void SciStrToComplex(const uint8_t** cursor, int32_t length, NumTypeWord typeAndFlags, void* value, uint8_t decimalPoint)
{
    const int32_t allowPrefix = typeAndFlags >> 16;
    TextCursor end(*cursor, length), whole = end;
    Complex z{}, both;
    if (!ReadReal(end, decimalPoint, allowPrefix, &z.real))
        return;
    if (IsPartOfComplex(end) && ReadComplex(whole, decimalPoint, allowPrefix, &both)) {
        z = both;
        end = whole;
    }
    ConvertNum(cX, &z, typeAndFlags & 0xFFFF, value);
    *cursor += end.Position();
}

void RTSciStrToNum(const uint8_t** cursor, int32_t length, Bool32 useLocaleDecimalPoint, NumTypeWord typeAndFlags,
                   void* value)
{
    SciStrToNum(cursor, length, typeAndFlags, value, useLocaleDecimalPoint ? GetDecimalPoint() : '.');
}

MgErr SciStreamToNum(ByteStream& stream, int32_t length, NumTypeWord typeAndFlags, void* value, uint8_t decimalPoint)
{
    MgErr err = kNoErr;
    double x = 0;
    length = Min(length, stream.Remaining());
    int32_t taken = ScanNumberSyntaxInStream(stream, length, decimalPoint, nullptr);
    if (taken) {
        // Reads further than the prefix: what follows decides whether it really is one.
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

int32_t NarrowStringToNumCore(OrNull<const void*> text, int32_t length, NumTypeWord numType, OrNull<void*> value, KCode* kCodeInOut,
                              uint8_t decimalPoint)
{
    return ReadNumber(text, length, NumType(numType), value, kCodeInOut, decimalPoint, *kCodeInOut != kHexKCode);
}

int32_t TextToNum(OrNull<const void*> text, int32_t length, NumType numType, OrNull<void*> value, KCode kCode)
{
    return NarrowStringToNumCore(text, length, numType, value, &kCode, GetDecimalPoint());
}

int32_t TextToNumWithMode(OrNull<const void*> text, int32_t length, NumType numType, OrNull<void*> value, KCode kCode, int32_t mode,
                          uint8_t decimalPoint)
{
    constexpr int32_t kReadPrefixes = 100;
    return ReadNumber(text, length, numType, value, &kCode, decimalPoint, mode == kReadPrefixes || kCode != kHexKCode);
}
