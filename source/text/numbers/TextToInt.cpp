/*
 * Turns text into integers, from memory or from a byte stream, with one shared digit loop. The
 * functions below choose a result type and pass through ReadText or ReadStream to ReadInteger,
 * which skips blanks, may take a sign, collects the digits and limits the value. Two kinds of
 * signedness are kept apart: the result type decides whether a sign is read, while numType decides
 * the range. The value is built from unsigned bits and converted to the result type last.
 */
#include "core/SmallHelpers.h"
#include "text/numbers/NumberScan.h"
#include "text/numbers/TextToNum.h"
#include <limits>
#include <type_traits>

namespace {

struct IntRange { int64_t low, high; };

// Returns the range of an integer type of 8, 16 or 32 bits.
IntRange RangeOf(int32_t numType)
{
    // For 8 bits this is 256, which gives 0 to 255 or -128 to 127. The count needs 64 bits because
    // a 32-bit type has 2^32 values.
    int64_t values = int64_t(1) << (NumSize(numType) * 8);
    return NumClass(numType) == kUnsignedInt ? IntRange{0, values - 1} : IntRange{-values / 2, values / 2 - 1};
}

// Limits a value to a small type. In base 10 the result is the nearest value of the type. In other bases the text gives the bits,
// so each value of that width is allowed, and a larger one becomes the type's largest value.
uint32_t PinSmall(int64_t value, int32_t numType, int32_t base)
{
    IntRange range = RangeOf(numType);
    if (base != 10) {
        // In base 16, "FF" fits 8 bits and gives 255 even for a signed type, without sign
        // extension. "1FF" leaves 1 after the shift, so it becomes 127 or 255.
        bool fits = value >= 0 && value >> (NumSize(numType) * 8) == 0;
        return uint32_t(fits ? value : range.high);
    }
    return uint32_t(value < range.low ? range.low : value > range.high ? range.high : value);
}

// Reads an integer of 32 or 64 bits, and returns its bits.
template <class Bits, class Cursor> Bits ReadInteger(Cursor& cursor, int32_t numType, int32_t base, bool takesSign)
{
    // This must come before the division by base below. The cursor hasn't moved yet.
    if (base < 2 || base > 36)
        return 0;
    constexpr Bits kLargestUnsigned = std::numeric_limits<Bits>::max(), kLargestSigned = kLargestUnsigned / 2;
    bool isSigned = NumClass(numType) != kUnsignedInt;
    // In other bases a signed type may use all its bits, so "FFFFFFFF" in base 16 is accepted and
    // gives -1 in 32 bits.
    Bits limit = isSigned && base == 10 ? kLargestSigned : kLargestUnsigned;

    int32_t start = cursor.Position();
    SkipBlanks(cursor);
    bool negative = takesSign && SkipSign(cursor) == '-';
    int32_t firstDigit = cursor.Position();
    const Bits lastSafe = limit / Bits(base) - 1;  // up to this value, another digit never overflows
    Bits value = 0;
    bool overflow = false;
    for (uint32_t digit; (digit = DigitValue(cursor.Peek())) < uint32_t(base); cursor.Next()) {
        // With the limit 2147483647 and the value 214748364, a 7 still fits, but for an 8 the
        // division gives 214748363, which is less than the value. The flag stays set because later
        // values have wrapped. The loop still goes on, so that the cursor ends behind the whole
        // number.
        overflow = overflow || (value > lastSafe && (limit - Bits(digit)) / Bits(base) < value);
        value = value * Bits(base) + Bits(digit);
    }
    // Blanks or a sign without digits don't count as a number, so they are given back.
    if (cursor.Position() == firstDigit) {
        cursor.MoveTo(start);
        return 0;
    }

    // This has to happen before the value is limited to a small type: 4294967301 wraps to 5 in 32
    // bits, which would look like a valid 8-bit value.
    if (overflow)
        value = isSigned ? kLargestSigned : kLargestUnsigned;
    if (sizeof(Bits) == 4 && NumSize(numType) < 4)
        return Bits(PinSmall(negative ? -int64_t(value) : int64_t(value), numType, base));
    // The smallest signed value is one further from zero than the largest, so negating the limited
    // value would give -2147483647 instead of -2147483648.
    if (negative && overflow && base == 10)
        return isSigned ? kLargestSigned + 1 : value;
    // Unsigned negation wraps, so 5 becomes 0xFFFFFFFB, the bits of -5.
    return negative ? -value : value;
}

template <class Result> Result ReadText(const uint8_t** text, int32_t length, NumType numType, int32_t base)
{
    TextCursor cursor(*text, length);
    // The position counts from *text, so it can be added to the caller's pointer afterwards. It is
    // 0 if there were no digits.
    Result value = Result(ReadInteger<std::make_unsigned_t<Result>>(cursor, numType, base, std::is_signed_v<Result>));
    *text += cursor.Position();
    return value;
}

template <class Result> Result ReadStream(ByteStreamIterator& at, int32_t length, int32_t numType, int32_t base)
{
    // This cursor works on the caller's iterator, so there is no position to hand back as in
    // ReadText.
    StreamCursor cursor(at, length);
    return Result(ReadInteger<std::make_unsigned_t<Result>>(cursor, numType, base, std::is_signed_v<Result>));
}

}  // namespace

int32_t StrToInt32Core(const uint8_t** cursor, int32_t length, NumType numType, int32_t base)
{
    return ReadText<int32_t>(cursor, length, numType, base);
}

uint32_t StrToUInt32Core(const uint8_t** cursor, int32_t length, NumType numType, int32_t base)
{
    return ReadText<uint32_t>(cursor, length, numType, base);
}

int64_t StrToInt64Core(const uint8_t** cursor, int32_t length, NumType numType, int32_t base)
{
    return ReadText<int64_t>(cursor, length, numType, base);
}

uint64_t StrToUInt64Core(const uint8_t** cursor, int32_t length, NumType numType, int32_t base)
{
    return ReadText<uint64_t>(cursor, length, numType, base);
}

int32_t StreamToInt32Core(ByteStreamIterator& cursor, int32_t length, NumTypeWord numType, int32_t base)
{
    return ReadStream<int32_t>(cursor, length, numType, base);
}

uint32_t StreamToUInt32Core(ByteStreamIterator& cursor, int32_t length, NumTypeWord numType, int32_t base)
{
    return ReadStream<uint32_t>(cursor, length, numType, base);
}

int64_t StreamToInt64Core(ByteStreamIterator& cursor, int32_t length, NumType numType, int32_t base)
{
    return ReadStream<int64_t>(cursor, length, numType, base);
}

uint64_t StreamToUInt64Core(ByteStreamIterator& cursor, int32_t length, NumType numType, int32_t base)
{
    return ReadStream<uint64_t>(cursor, length, numType, base);
}

int32_t DecStrToNum(const uint8_t** cursor, int32_t length, NumType numType)
{
    return StrToInt32Core(cursor, length, numType, 10);
}

// A minus sign isn't skipped here, so "-5" gives 0 and leaves the cursor where it was.
uint32_t UDecStrToNum(const uint8_t** cursor, int32_t length, NumType numType)
{
    return StrToUInt32Core(cursor, length, numType, 10);
}

int32_t HexStrToNum(const uint8_t** cursor, int32_t length, NumType numType)
{
    return StrToInt32Core(cursor, length, numType, 16);
}

int32_t OctStrToNum(const uint8_t** cursor, int32_t length, NumType numType)
{
    return StrToInt32Core(cursor, length, numType, 8);
}

int32_t BinStrToNum(const uint8_t** cursor, int32_t length, NumType numType)
{
    return StrToInt32Core(cursor, length, numType, 2);
}

// The size alone isn't enough, since a floating-point type can have 8 bytes too. The comparison
// relies on the order of the class constants.
static bool IsLong(NumType numType) { return NumClass(numType) <= kUnsignedInt && NumSize(numType) == 8; }

int64_t StrToNum64(const uint8_t** cursor, int32_t length, NumType numType, int32_t base, Bool32 isUnsigned)
{
    if (IsLong(numType))
        return isUnsigned ? int64_t(StrToUInt64Core(cursor, length, numType, base))
                          : StrToInt64Core(cursor, length, numType, base);
    // The 32-bit result is widened according to its own signedness: "FFFFFFFF" in base 16 becomes
    // 4294967295 if isUnsigned is set, otherwise -1.
    return isUnsigned ? int64_t(StrToUInt32Core(cursor, length, numType, base))
                      : StrToInt32Core(cursor, length, numType, base);
}

int64_t RTStrToNum64(const uint8_t** cursor, int32_t length, NumType numType, int32_t base, Bool32 isUnsigned,
                     int64_t* value)
{
    return *value = StrToNum64(cursor, length, numType, base, isUnsigned);
}

int32_t StreamToInt32(ByteStream& stream, int32_t length, NumTypeWord numType, OrNull<MgErr*> err, int32_t base,
                      Bool32 isUnsigned)
{
    // Text without digits isn't reported as an error, so a caller can't tell it from a zero that
    // was read.
    if (err)
        *err = kNoErr;
    ByteStreamIterator cursor(stream);
    return isUnsigned ? int32_t(StreamToUInt32Core(cursor, length, numType, base))
                      : StreamToInt32Core(cursor, length, numType, base);
}

int64_t StreamToInt64(ByteStream& stream, int32_t length, NumType numType, OrNull<MgErr*> err, int32_t base,
                      Bool32 isUnsigned)
{
    if (err)
        *err = kNoErr;
    ByteStreamIterator cursor(stream);
    return isUnsigned ? int64_t(StreamToUInt64Core(cursor, length, numType, base))
                      : StreamToInt64Core(cursor, length, numType, base);
}

int32_t CStrToNum32(const void* text, int32_t length, NumTypeWord numType, OrNull<MgErr*> err, int32_t base, Bool32 isUnsigned)
{
    // The stream exists only during this call, so the caller doesn't learn how much of the text
    // was used.
    StringByteStream stream(text, length);
    return StreamToInt32(stream, length, numType, err, base, isUnsigned);
}

int64_t CStrToNum64(const void* text, int32_t length, NumType numType, OrNull<MgErr*> err, int32_t base, Bool32 isUnsigned)
{
    StringByteStream stream(text, length);
    return StreamToInt64(stream, length, numType, err, base, isUnsigned);
}
