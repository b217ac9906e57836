/*
 * Checks the helpers that convert std::string to and from handles, Pascal strings and wide text,
 * and those that compare, trim, split, join, replace, hash and format. Many tests run through a
 * table of inputs and results. Several targets start as "old", so that text left over from before
 * would show.
 */
#include "text/strings/StringUtils.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/Texts.h"
#include <gtest/gtest.h>

namespace {

using Texts = std::vector<std::string>;

TEST(StringUtils, ConvertsToHandles)
{
    LText text;
    // An empty string still gets a handle, with a count of 0; null is not used for it.
    EXPECT_EQ(StdStringToLStr("", &text.h), text.h);
    ASSERT_NE(text.h, nullptr);
    EXPECT_EQ((*text.h)->cnt, 0);
    EXPECT_EQ(ConvertStdStringToLStr("abc", &text.h), kNoErr);
    EXPECT_EQ(text.Str(), "abc");
    EXPECT_TRUE(text.IsTight());
    EXPECT_EQ(ConvertStdStringToLStr("abc", nullptr), kArgErr);

    ForEachFailingAllocation([] {
        LText made;
        MgErr err = ConvertStdStringToLStr("abc", &made.h);
        // Error and handle must agree: after kMemErr no handle may be left.
        EXPECT_EQ(err, made.h ? kNoErr : kMemErr);
        return !err;
    });
}

TEST(StringUtils, ConvertsFromHandles)
{
    std::string s = "old";
    EXPECT_EQ(*LStrToStdString(nullptr, &s), "");
    LText text("abc");
    EXPECT_EQ(ConvertLStrToStdString(text.h, &s, 2), kNoErr);
    EXPECT_EQ(s, "abc");
    EXPECT_TRUE(DSIsValidHandle(text.h)) << "the string was disposed of, which only option 1 may do";
    // This call must fail before it disposes of anything, though it asks for option 1: the handle
    // is used again below.
    EXPECT_EQ(ConvertLStrToStdString(text.h, nullptr, 1), kArgErr);
    LStrHandle h = text.h;
    text.h = nullptr;
    EXPECT_EQ(StdStringFromLStr(h, 1), "abc");
    EXPECT_FALSE(DSIsValidHandle(h));
}

TEST(StringUtils, ConvertsPascalStrings)
{
    PText text;
    // The length byte can't count beyond 255; the rest is cut without an error.
    EXPECT_EQ(ConvertStdStringToPStr(std::string(300, 'x'), text), kNoErr);
    EXPECT_EQ(StdStringFromPStr(text), std::string(255, 'x'));
    EXPECT_EQ(ConvertStdStringToPStr("x", nullptr), kArgErr);
    std::string s;
    EXPECT_EQ(ConvertPStrToStdString(PText("abc"), &s), kNoErr);
    EXPECT_EQ(s, "abc");
}

TEST(StringUtils, ComparesIgnoringCase)
{
    // Results are exactly -1, 0 or 1. Characters compare as unsigned, so E9 comes after z.
    struct { const char *a, *b; int32_t cmp; } cases[] = {
        {"ABC", "abd", -1}, {"abc", "AB", 1}, {"ab", "ABC", -1}, {"Abc", "aBC", 0}, {"", "", 0}, {"\xE9", "z", 1}};
    for (const auto& c : cases) {
        std::string a = c.a, b = c.b;
        EXPECT_EQ(StdStringCompareNoCase(a, b), c.cmp) << a << ' ' << b;
        EXPECT_EQ(StdWStringCompareNoCase({a.begin(), a.end()}, {b.begin(), b.end()}), c.cmp) << a << ' ' << b;
        EXPECT_EQ(StdStringEqualNoCase(a, b), c.cmp == 0);
    }
}

TEST(StringUtils, KnowsQuotedText)
{
    // The first and last character must be the same mark. In a lone quote mark they are one and
    // the same, so it counts as quoted.
    struct { const char* text; bool quoted; } cases[] = {
        {"\"x\"", true}, {"'x'", true}, {"\"x'", false}, {"'", true}, {"", false}, {"xx", false}};
    for (const auto& c : cases)
        EXPECT_EQ(StdStringIsQuoted(c.text), c.quoted) << c.text;
}

TEST(StringUtils, Trims)
{
    // Side 1 is the beginning, 2 the end, and 3 both.
    struct { std::string text; int32_t sides; const char* expected; } cases[] = {
        {"  a b \t", 3, "a b"}, {"  a b \t", 1, "a b \t"}, {"  a b \t", 2, "  a b"}, {" \t", 1, ""}, {" \t", 2, ""}, {"", 3, ""}};
    for (auto& c : cases) {
        TrimStdString(c.text, c.sides);
        EXPECT_EQ(c.text, c.expected);
    }
}

TEST(StringUtils, SplitsAndJoins)
{
    // Each of the delimiters splits on its own. Empty text gives one empty piece, or none if empty
    // pieces are skipped.
    struct { const char *text, *delimiters; int32_t skipEmpty; Texts expected; } cases[] = {
        {"a,b,,c", ",", 0, {"a", "b", "", "c"}}, {"a,b,,c", ",", 1, {"a", "b", "c"}}, {"a,", ",", 0, {"a", ""}},
        {"a,", ",", 1, {"a"}}, {"", ",", 0, {""}}, {"", ",", 1, {}}, {"a;b,c", ",;", 0, {"a", "b", "c"}}, {"a,b", "", 0, {"a,b"}}};
    for (const auto& c : cases) {
        Texts parts{"old"};
        SplitStdString(c.text, c.delimiters, &parts, c.skipEmpty);
        EXPECT_EQ(parts, c.expected) << c.text;
    }
    std::string joined = "old";
    JoinStdStrings({"a", "", "b"}, ", ", &joined);
    EXPECT_EQ(joined, "a, , b");
}

TEST(StringUtils, ReplacesAll)
{
    // Replaced text isn't searched again: aab with ab turned into b ends as ab after one
    // replacement.
    struct { std::string text; const char *find, *replacement, *expected; int32_t count; } cases[] = {
        {"aaa", "a", "aa", "aaaaaa", 3}, {"a%Sb%S", "%S", "abc", "aabcbabc", 2}, {"abc", "", "x", "abc", 0},
        {"abab", "ab", "", "", 2}, {"aab", "ab", "b", "ab", 1}};
    for (auto& c : cases) {
        EXPECT_EQ(StdStringReplaceAll(&c.text, c.find, c.replacement), c.count);
        EXPECT_EQ(c.text, c.expected);
    }
}

TEST(StringUtils, HashesLikePascalStrings)
{
    EXPECT_EQ(StdStringHash("abcdefg", false), 0x0789ABA7u);
    // With true, small letters hash as capitals. The length 4 keeps the zero in the string, and
    // what follows it isn't hashed.
    EXPECT_EQ(StdStringHash(std::string("ab\0c", 4), true), StdStringHash("AB", false));
}

TEST(StringUtils, Formats)
{
    std::string s = "old";
    // s is both an argument and the target, so it must be read before it is overwritten.
    StdPrintf(&s, "%s=%d", s.c_str(), 5);
    EXPECT_EQ(s, "old=5");
}

TEST(StringUtils, ConvertsWideText)
{
    EXPECT_EQ(NarrowToWideString("a\xE9"), u"a\u00E9");
    EXPECT_EQ(WideToNarrowString(u"a\u00E9"), "a\xE9");
    EXPECT_EQ(WideToNarrowString(u""), "");
    LText text("abc");
    EXPECT_EQ(LStrToWideString(text.h), u"abc");
    std::string s;
    // Truncation keeps the low byte: 0x0162 becomes 0x62, the letter b.
    EXPECT_EQ(*WideToNarrowTruncated(u"a\u0162", &s), "ab");

    DebugLines lines;
    // One character that can't be converted empties the whole result and causes a debug line.
    EXPECT_EQ(WideToNarrowString(u"a\u4E00"), "");
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "wcstombs failed"}}));
    std::u16string wide = u"old";
    // Here a failure leaves the old text in the target.
    EXPECT_EQ(*NarrowToWide("a", &wide, 1), u"old");
    EXPECT_EQ(lines.Take().size(), 1u);
}

}  // namespace
