/*
 * Converts in two passes: the first counts the output and the second writes it into an array of
 * that size. Both passes use EncodeUtf8 or DecodeUtf8, with a null output pointer for counting, so
 * the count and the written text agree. Malformed UTF-8 therefore throws in the first pass, before
 * the array is allocated.
 */
#include "hyx/Utf8.h"
#include "core/Types.h"
#include "hyx/Exception.h"
#include "hyx/SafeInteger.h"

namespace fq::hyx {

namespace {

[[noreturn]] void ThrowInvalidSequence(int32_t line) { throw exception::InvalidSequence("fq/hyx/Utf8", line); }

// Continuation bytes have the form 10xxxxxx.
bool IsContinuation(char c) { return (c & 0xC0) == 0x80; }

size_t EncodedSize(uint32_t value)
{
    return value < 0x80 ? 1 : value < 0x800 ? 2 : value < 0x10000 ? 3 : value < 0x200000 ? 4 : value < 0x4000000 ? 5 : 6;
}

}  // namespace

size_t EncodeUtf8(uint32_t codePoint, OrNull<char*> bytes)
{
    static constexpr uint8_t kLengthMarks[] = {0, 0, 0xC0, 0xE0, 0xF0, 0xF8, 0xFC};
    size_t size = EncodedSize(codePoint);
    if (!bytes)
        return size;
    // Writes from the last byte to the first, six bits at a time; what remains goes beside the
    // length mark. For 0xE9 the size is 2: the last byte is 0x80 | 0x29 = 0xA9, and the first is
    // 0xC0 | 3 = 0xC3.
    for (size_t i = size - 1; i > 0; --i, codePoint >>= 6)
        bytes[i] = char(0x80 | (codePoint & 0x3F));
    bytes[0] = char(kLengthMarks[size] | codePoint);
    return size;
}

size_t DecodeUtf8(const char* text, const char* end, OrNull<char16_t*> unit)
{
    uint8_t lead = *text;
    size_t size = lead < 0x80 ? 1 : lead < 0xE0 ? 2 : 3;
    // The length must be checked before the following bytes are read. Lead bytes above 0xEF start
    // characters of more than 16 bits.
    if (size_t(end - text) < size || lead > 0xEF)
        ThrowInvalidSequence(__LINE__);
    uint32_t value = lead;
    if (size == 2) {
        // Bytes 0x80 to 0xBF can't begin a character, and 0xC0 and 0xC1 would encode values that
        // fit in one byte.
        if (lead < 0xC2 || !IsContinuation(text[1]))
            ThrowInvalidSequence(__LINE__);
        value = (lead & 0x1F) << 6 | (text[1] & 0x3F);
    } else if (size == 3) {
        value = (lead & 0x0F) << 12 | (text[1] & 0x3F) << 6 | (text[2] & 0x3F);
        // A value below 0x800 has a shorter encoding. Surrogates are let through, since EncodeUtf8
        // writes them as single characters.
        if (!IsContinuation(text[1]) || !IsContinuation(text[2]) || value < 0x800)
            ThrowInvalidSequence(__LINE__);
    }
    if (unit)
        *unit = char16_t(value);
    return size;
}

size_t Utf8Size(const char16_t* first, const char16_t* last)
{
    // A unit takes up to 3 bytes, so the sum can pass 32 bits even if the number of units doesn't.
    SafeInteger size = 0;
    for (; first != last; ++first)
        size = size + EncodeUtf8(*first, nullptr);
    return size.value();
}

size_t Utf8Length(const char* text, size_t size)
{
    size_t length = 0;
    for (const char* end = text + size; text != end; ++length)
        text += DecodeUtf8(text, end, nullptr);
    return length;
}

std::unique_ptr<char[]> ConvertWideToUtf8(OrNull<const char16_t*> first, OrNull<const char16_t*> last)
{
    // With equal pointers both passes are empty, whatever `last` was.
    if (!first)
        last = first;
    std::unique_ptr<char[]> bytes(new char[(SafeInteger(Utf8Size(first, last)) + 1).value()]);
    char* to = bytes.get();
    for (; first != last; ++first)
        to += EncodeUtf8(*first, to);
    *to = 0;
    return bytes;
}

std::unique_ptr<char[]> WideToUtf8(OrNull<const char16_t*> text)
{
    return ConvertWideToUtf8(text, text ? text + std::char_traits<char16_t>::length(text) : nullptr);
}

std::unique_ptr<char16_t[]> ConvertUtf8ToWide(OrNull<const char*> text, size_t size)
{
    // Without this, a null text with a non-zero size would be read.
    if (!text)
        size = 0;
    std::unique_ptr<char16_t[]> units(new char16_t[Utf8Length(text, size) + 1]);
    char16_t* to = units.get();
    for (const char* end = text + size; text != end; ++to)
        text += DecodeUtf8(text, end, to);
    *to = 0;
    return units;
}

std::unique_ptr<char16_t[]> Utf8ToWide(OrNull<const char*> text, size_t size) { return ConvertUtf8ToWide(text, size); }

}  // namespace fq::hyx
