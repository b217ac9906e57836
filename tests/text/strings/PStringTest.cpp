/*
 * Checks Pascal strings, whose first byte is the length, which limits them to 255 characters in
 * 256 bytes. Copying, appending and formatting cut what is too long, whereas replacing gives up
 * with an empty result. Several tests use one string as both source and target, because the
 * functions have to work in place.
 */
#include "text/strings/PString.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/Texts.h"
#include <gtest/gtest.h>

namespace {

std::string Many(size_t count, char c = 'x') { return std::string(count, c); }

TEST(PString, Compares)
{
    struct { const char *a, *b; int32_t cmp, caseCmp; } cases[] = {
        {"ab", "abc", -1, -1}, {"b", "abc", 1, 1}, {"", "", 0, 0}, {"AB", "ab", 'A' - 'a', 0}, {"aC", "Ab", 'a' - 'A', 1}};
    // The result is the difference of the first bytes that differ, or else of the lengths: "AB"
    // against "ab" gives 'A' - 'a'. Ignoring case, "aC" against "Ab" is decided by the second
    // letter and gives 1.
    for (const auto& c : cases) {
        PText a(c.a), b(c.b);
        PStr left = a, right = b;
        EXPECT_EQ(PPStrCmp(&left, &right), c.cmp) << c.a << ' ' << c.b;
        EXPECT_EQ(PPStrCaseCmp(&left, &right), c.caseCmp) << c.a << ' ' << c.b;
        EXPECT_EQ(PStrEqual(a, b), c.cmp == 0);
        EXPECT_EQ(PStrCaseEqual(a, b), c.caseCmp == 0);
    }
}

TEST(PString, CopiesAndAppendsWithinItsLimits)
{
    PText text(Many(250));
    EXPECT_EQ(PStrCat(text, PText(Many(10, 'y'))), 255);
    EXPECT_EQ(text.Str(), Many(250) + "yyyyy");

    // The limit counts the length byte too, so 4 copies three characters. A limit of 0 leaves the
    // target untouched.
    PStrNCpy(text, PText("0123456789"), 4);
    EXPECT_EQ(text.Str(), "012");
    PStrNCpy(text, PText("ab"), 256);
    EXPECT_EQ(text.Str(), "ab");
    PStrNCpy(text, PText("zz"), 0);
    EXPECT_EQ(text.Str(), "ab");
}

TEST(PString, IsTerminatedWhereThereIsRoom)
{
    PText full(Many(255));
    // With 255 characters there is no byte left for a terminator, so the text stays whole.
    // PStrTerminate below writes the zero regardless and overwrites the last character.
    PStrTerminateIfRoom(full);
    EXPECT_EQ(full.bytes[255], 'x');
    PStrTerminate(full);
    EXPECT_EQ(full.bytes[255], 0);

    PText text("ab");
    text.bytes[3] = 'z';
    PStrTerminate(text);
    EXPECT_EQ(text.bytes[3], 0);
}

TEST(PString, ConvertsToAndFromCStrings)
{
    PText text;
    EXPECT_EQ(CToPStr(Many(300).c_str(), text), 255);
    EXPECT_EQ(text.Str(), Many(255));

    CToPStr("abc", text);
    EXPECT_EQ(PToCStr(text, reinterpret_cast<char*>(text.bytes)), 3);  // converts the text in its place
    EXPECT_STREQ(reinterpret_cast<char*>(text.bytes), "abc");
}

TEST(PString, SearchesIgnoringCase)
{
    struct { const char *text, *pattern; int32_t start, found; } cases[] = {
        {"Hello World", "WORLD", 0, 11}, {"Hello World", "xyz", 0, -1}, {"Hello World", "o", 5, 8},
        {"Hello World", "hello", 1, -1}, {"aab", "ab", 0, 3},           {"abc", "", 0, -1},
        {"abc", "abcd", 0, -1},          {"abc", "a", -3, 1}};
    // The result is the offset just behind the match: "WORLD" starts at 6 and gives 11. In "aab"
    // the search for "ab" has to start again at the second 'a' after a partial match.
    for (const auto& c : cases)
        EXPECT_EQ(PStrCaseSearch(PText(c.text), c.start, PText(c.pattern)), c.found) << c.text << ' ' << c.pattern;
}

TEST(PString, ReplacesAll)
{
    struct { std::string text, find, replacement, result; int32_t replaced; } cases[] = {
        {"a%b%c", "%", "--", "a--b--c", 1},
        {"a%b%c", "x", "--", "a%b%c", 0},
        {"aaa", "aa", "b", "ba", 1},
        {"abc", "", "x", "abc", 0},
        {"%ab%", "%", "", "ab", 1},
        {Many(200) + "%", "%", Many(55), Many(255), 1},
        {Many(200) + "%", "%", Many(56), "", 0},
    };
    // The return value says whether something was replaced, not how often: two matches still give
    // 1. 200 + 55 characters just fit, but 200 + 56 don't, which gives an empty string and 0.
    for (const auto& c : cases) {
        PText in(c.text), out("old");
        EXPECT_EQ(PStrReplaceAll(out, in, c.find.c_str(), c.replacement.c_str()), c.replaced);
        EXPECT_EQ(out.Str(), c.result);
        PStrReplaceAll(in, in, c.find.c_str(), c.replacement.c_str());
        EXPECT_EQ(in.Str(), c.result) << "the result is wrong if source and target are the same string";
    }
}

TEST(PString, Hashes)
{
    // Each step shifts the hash left by four bits and adds the next byte: 0x61 * 16 + 0x62 =
    // 0x672.
    EXPECT_EQ(PStrHash(PText("ab"), 0), 0x672u);

    // The seventh letter gives 0x6789ABC7. The top four bits are folded back, 0xC7 ^ 0x60 = 0xA7,
    // and then cleared. With a second argument of 1, letters are hashed as capitals.
    EXPECT_EQ(PStrHash(PText("abcdefg"), 0), 0x0789ABA7u);
    EXPECT_EQ(PStrHash(PText("abcdefg"), 1), PStrHash(PText("ABCDEFG"), 0));
    EXPECT_EQ(PStrHash(PText(), 0), 0u);
    EXPECT_EQ(PStrHash(nullptr, 0), 0u);
}

TEST(PString, DuplicatesUnlessMemoryIsExhausted)
{
    EXPECT_EQ(PStrDup(nullptr), nullptr);
    DebugLines lines;
    ForEachFailingAllocation([&] {
        PStr copy = PStrDup(PText("abc"));
        if (!copy) {
            // The size 4 is the length byte plus three characters. On success the copy belongs to
            // the caller, who disposes it.
            EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{0, "PStrDup FAILED:abc, size 4, NULL"}}));
            return false;
        }
        EXPECT_TRUE(PStrEqual(copy, PText("abc")));
        DSDisposePtr(copy);
        return true;
    });
}

TEST(PString, Formats)
{
    PText text;
    EXPECT_EQ(PPrintf(text, "%d %s", 12, "ab"), 5);
    EXPECT_EQ(text.Str(), "12 ab");
    // The format is a Pascal string too, and %p inserts another one.
    EXPECT_EQ(PPrintfp(text, PText("<%p>"), PText("ab").bytes), 4);
    EXPECT_EQ(text.Str(), "<ab>");
    EXPECT_EQ(PPrintf(text, "%s!", Many(260).c_str()), 255);
    EXPECT_EQ(text.Str(), Many(255));
}

}  // namespace
