/*
 * Checks that a counted string keeps its length in the 32 bits before its first character, and
 * that cutting a text to its first word skips leading blanks and tabs.
 */
#include "hyx/Memory.h"
#include "hyx/osdep/CText.h"
#include <gtest/gtest.h>
#include <string_view>

using namespace fq::hyx;
using namespace fq::hyx::osdep;

TEST(CText, CountedStringsKnowTheirLength)
{
    char16_t* text = AllocCountedString(u"abc");
    EXPECT_EQ(std::u16string_view(text), u"abc");
    EXPECT_EQ(reinterpret_cast<uint32_t*>(text)[-1], 3u);
    FreeArray(text);
    EXPECT_EQ(AllocCountedString(nullptr), nullptr);
}

TEST(CText, KeepsTheFirstWord)
{
    struct Case { const char *text, *word; };
    for (auto [text, word] : {Case{"", ""}, Case{" \t", ""}, Case{"one", "one"}, Case{"\t one\ttwo three", "one"}}) {
        // The function changes the text it gets, so it needs a copy.
        std::string copy(text);
        EXPECT_STREQ(TruncateAtFirstWord(copy.data()), word);
    }
}
