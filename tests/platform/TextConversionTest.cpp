/*
 * Converts text between single bytes and UTF-16 in both directions and checks the results, the
 * returned counts and the error code. The tests call the two conversions directly, with page 0
 * except where a page is to be refused, and share no buffers.
 */
#include "platform/TextConversion.h"
#include "platform/Tasks.h"
#include <gtest/gtest.h>
#include <string>

TEST(TextConversion, EveryByteSurvivesTheWayThereAndBack)
{
    std::string bytes(256, 0);
    for (int i = 0; i < 256; ++i)
        bytes[i] = char(i);
    std::u16string wide(256, 0);
    ASSERT_EQ(MultiByteToWideChar(0, 0, bytes.data(), 256, wide.data(), 256), 256);
    EXPECT_EQ(wide[0x41], u'A');
    EXPECT_EQ(wide[0x80], u'\u20AC');
    EXPECT_EQ(wide[0xE9], u'\u00E9');
    std::string back(256, 'x');
    // Starts at 1, so the last check shows that the call clears it.
    int32_t lacking = 1;
    ASSERT_EQ(WideCharToMultiByte(0, 0, wide.data(), 256, back.data(), 256, nullptr, &lacking), 256);
    EXPECT_EQ(back, bytes);
    EXPECT_EQ(lacking, 0);
}

TEST(TextConversion, ReplacesWhatTheCodePageLacks)
{
    char text[4] = "";
    int32_t lacking = 0;
    // A length of -1 includes the terminating zero: 'a', '?' and the zero make 3.
    ASSERT_EQ(WideCharToMultiByte(0, 0, u"a\u263A", -1, text, 4, nullptr, &lacking), 3);
    EXPECT_STREQ(text, "a?");
    EXPECT_EQ(lacking, 1);
    ASSERT_EQ(WideCharToMultiByte(0, 0, u"\u263A", 1, text, 4, "_", nullptr), 1);
    EXPECT_EQ(text[0], '_');
}

TEST(TextConversion, MeasuresAndRefuses)
{
    char16_t wide[2] = {7, 7};
    // Without a buffer, the call only returns the room needed.
    EXPECT_EQ(MultiByteToWideChar(0, 0, "abc", 3, nullptr, 0), 3);
    EXPECT_EQ(MultiByteToWideChar(0, 0, "abc", -1, nullptr, 0), 4);
    struct { const char* name; uint32_t page; const char* text; int32_t length; } const refused[] = {
        {"too little room", 0, "abc", 3}, {"empty", 0, "", 0}, {"null", 0, nullptr, 1}, {"unknown page", 932, "a", 1}, {"negative", 0, "a", -2}};
    for (const auto& c : refused) {
        errnoSet(0);
        EXPECT_EQ(MultiByteToWideChar(c.page, 0, c.text, c.length, wide, 2), 0) << c.name;
        EXPECT_EQ(errnoGet(), 0x8016) << c.name;
    }
    // Even the call with too little room must leave the first unit alone.
    EXPECT_EQ(wide[0], 7);
}
