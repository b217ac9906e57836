/*
 * Checks the UTF-8 encoder and the conversions between UTF-8 and UTF-16 at the limits of each
 * sequence length. EncodeUtf8 is compared with bytes written by hand. A long run of 16-bit units
 * goes there and back, and malformed bytes must end in InvalidSequence.
 */
#include "hyx/Exception.h"
#include "hyx/Utf8.h"
#include <gtest/gtest.h>
#include <string>

using namespace fq::hyx;

TEST(Utf8, EncodesValuesOfEveryLength)
{
    struct Case { uint32_t value; const char* bytes; };
    for (auto [value, expected] : {
            Case{0x7F, "\x7F"}, Case{0x80, "\xC2\x80"}, Case{0x7FF, "\xDF\xBF"}, Case{0x800, "\xE0\xA0\x80"},
            Case{0x20AC, "\xE2\x82\xAC"}, Case{0xFFFF, "\xEF\xBF\xBF"}, Case{0x10000, "\xF0\x90\x80\x80"},
            Case{0x1FFFFF, "\xF7\xBF\xBF\xBF"}, Case{0x200000, "\xF8\x88\x80\x80\x80"},
            Case{0x4000000, "\xFC\x84\x80\x80\x80\x80"}, Case{0x7FFFFFFF, "\xFD\xBF\xBF\xBF\xBF\xBF"}}) {
        // Six bytes are the longest sequence, so the seventh stays zero and ends the text for the
        // comparison below.
        char bytes[7] = {};
        EXPECT_EQ(EncodeUtf8(value, bytes), strlen(expected));
        EXPECT_EQ(EncodeUtf8(value, nullptr), strlen(expected));
        EXPECT_STREQ(bytes, expected);
    }
}

TEST(Utf8, ConvertsThereAndBack)
{
    std::u16string all;
    // It starts at 1 because WideToUtf8 takes a zero unit as the end. 0xDBFC and 0xDC03 follow
    // each other here and must still come back as two units.
    for (uint32_t unit = 1; unit < 0x10000; unit += 7)  // also each surrogate by itself
        all += char16_t(unit);
    std::unique_ptr<char[]> bytes = WideToUtf8(all.c_str());
    size_t size = strlen(bytes.get());
    EXPECT_EQ(size, Utf8Size(all.data(), all.data() + all.size()));
    EXPECT_EQ(Utf8ToWide(bytes.get(), size).get(), all);
    EXPECT_EQ(Utf8Length(bytes.get(), size), all.size());

    const char16_t zero[] = u"a\0b";
    // The range form carries the zero inside: the four bytes compared are a, 0, b and the
    // terminator.
    EXPECT_EQ(std::string(ConvertWideToUtf8(zero, zero + 3).get(), 4), std::string("a\0b", 4));
    EXPECT_EQ(*WideToUtf8(nullptr).get(), 0);
    EXPECT_EQ(*ConvertUtf8ToWide(nullptr, 5).get(), 0);
}

TEST(Utf8, RefusesMalformedText)
{
    // The four-byte form of 0x10000 is refused here, although EncodeUtf8 produces it.
    for (const char* bad : {"\x80", "\xBF", "\xC0\x80", "\xC1\xBF", "\xC3", "\xC3(", "\xE0\x80\x80", "\xE0\x9F\xBF", "\xE2\x82",
                            "\xE2(\xAC", "\xE2\x82(", "\xF0\x90\x80\x80", "\xFF", "fine until here: \xC3"}) {
        // A copy without any byte after it, so that the sanitizer notices a read beyond the end.
        size_t size = strlen(bad);
        std::unique_ptr<char[]> exact(new char[size]);
        memcpy(exact.get(), bad, size);
        EXPECT_THROW(Utf8ToWide(exact.get(), size), exception::InvalidSequence) << bad;
    }
}
