/*
 * Searches texts for patterns in two steps: MakePattern compiles the pattern into a string handle,
 * and MatchPattern uses it to cut a text into the parts before, in and behind the first match.
 * Match joins both steps for the tables, where the three parts and the offset behind the match are
 * checked. Other tests cover running time, results stored as views, a handle shared by input and
 * output, and odd compiled patterns.
 */
#include "services/strings/MatchPattern.h"
#include "support/Texts.h"
#include <gtest/gtest.h>

struct Pieces {
    LText before, match, after;
    int32_t past = 0;
};

// The ASSERT macros need a function that returns void, hence the result through a pointer.
static void Match(std::string_view pattern, std::string_view text, int32_t offset, Pieces* found)
{
    LText compiled;
    ASSERT_EQ(MakePattern(int32_t(pattern.size()), reinterpret_cast<const uint8_t*>(pattern.data()), &compiled.h), kNoErr);
    ASSERT_EQ(MatchPattern(compiled.h, int32_t(text.size()), reinterpret_cast<const uint8_t*>(text.data()), offset, &found->before.h,
                           &found->match.h, &found->after.h, &found->past, 0),
              kNoErr);
}

TEST(MatchPattern, CutsTheTextInThree)
{
    // The offset is where ^ holds: "^a" finds nothing in "ba" from 0, but matches from 1. A
    // negative offset counts as 0. A star with nothing before it is literal, and so is the second
    // one in "a**". [^a] does not take a newline, [~a] does. "x*" can match an empty piece, yet in
    // an empty text even ".*" finds nothing.
    const struct {
        const char *pattern, *text;
        int32_t offset;
        const char* match;  // null: none
        int32_t past;
    } cases[] = {
        {"b+", "aabbbc", 0, "bbb", 5},        {"^a", "ba", 0, nullptr, -1},        {"^a", "ba", 1, "a", 2},
        {"c$", "abc", 0, "c", 3},             {"c$", "abcd", 0, nullptr, -1},      {"[a-c]*d", "xxabcd", 0, "abcd", 6},
        {"[^0-9]+", "12ab3", 0, "ab", 4},     {"*a", "x*a", 0, "*a", 3},           {"a**", "aa*", 0, "aa*", 3},
        {"a", "", 0, nullptr, -1},            {".*", "", 0, nullptr, -1},          {"\\2A", "a*", 0, "*", 2},
        {"x*", "ab", 0, "", 0},               {"x*", "ab", 1, "", 1},              {"a.c", "abcabc", 1, "abc", 6},
        {"a", "aaa", 3, nullptr, -1},         {"a?b", "aab", 0, "ab", 3},          {"a.*b", "xaxbxbx", 0, "axbxb", 6},
        {"[^a]", "a\n", 0, nullptr, -1},      {"[~a]", "a\n", 0, "\n", 2},         {"a$b", "a$b", 0, "a$b", 3},
        {"a^", "a^", 0, "a^", 2},             {"[a\\-c]+", "b-c", 0, "-c", 3},     {"[a-c-]+", "xb-c", 0, "b-c", 4},
        {"[\\^]", "a^", 0, "^", 2},           {"[\\^\\~]+", "a~^", 0, "~^", 3},    {"[c-a]+", "-ca", 0, "-ca", 3},
        {"[abc", "xb", 0, "b", 2},            {"[", "x", 0, nullptr, -1},          {"\\", "\\", 0, "\\", 1},
        {"a\\$", "a$", 0, "a$", 2},           {"(a)", "a(a)", 0, "(a)", 4},        {"a", "a", -7, "a", 1},
    };
    for (const auto& c : cases) {
        Pieces found;
        Match(c.pattern, c.text, c.offset, &found);
        const std::string text = c.text, match = c.match ? c.match : "";
        const std::string where = std::string(c.pattern) + " in " + text;
        EXPECT_EQ(found.past, c.past) << where;
        EXPECT_EQ(found.match.Str(), match) << where;
        // Without a match the whole text lands in before, and the other two parts are empty.
        EXPECT_EQ(found.before.Str(), c.match ? text.substr(0, size_t(c.past) - match.size()) : text) << where;
        EXPECT_EQ(found.after.Str(), c.match ? text.substr(size_t(c.past)) : "") << where;
    }
}

TEST(MatchPattern, TakesEverySetOfBytes)
{
    std::string all;
    for (int32_t c = 255; c >= 0; c--)
        if (c != 'x')
            all += {'\\', char("0123456789ABCDEF"[c / 16]), char("0123456789ABCDEF"[c % 16])};
    Pieces found;
    Match("[" + all + "]+", "xx-^~x", 0, &found);
    EXPECT_EQ(found.match.Str(), "-^~");
}

// With a simple search, the time would double with each item of the pattern, or grow with the square of the text's length.
TEST(MatchPattern, EndsInTime)
{
    // There is no 'b' in the text, so each pattern in the loop must fail after trying all it can.
    // Forty optional items alone allow 2^40 choices.
    const std::string text(20000, 'a');
    std::string optional, stars;
    for (int i = 0; i < 40; i++)
        optional += "a?", stars += "a*";
    for (const std::string& pattern : {optional + "b", stars + "b", std::string("a+b"), std::string(".*.*b")}) {
        Pieces found;
        Match(pattern, text, 0, &found);
        EXPECT_EQ(found.past, -1) << pattern;
    }
    Pieces found;
    // Here the forty plain letters need the whole text, so every optional item has to give way.
    Match(optional + std::string(40, 'a') + "$", std::string(40, 'a'), 0, &found);
    EXPECT_EQ(found.match.Str(), std::string(40, 'a'));
}

TEST(MatchPattern, StoresViewsAndSharesHandles)
{
    LText compiled, text("one two three"), match;
    ASSERT_EQ(MakePattern(1, reinterpret_cast<const uint8_t*>(" "), &compiled.h), kNoErr);
    SString after;
    // The 4 at the end makes after a view, a pointer and length into the text instead of a handle.
    // The search starts at 4 and so finds the space at 7, not the one at 3, and "three" begins at
    // 8. The view must be used before the text changes.
    EXPECT_EQ(MatchPattern(compiled.h, 13, (*text.h)->str, 4, nullptr, &match.h, &after, nullptr, 4), kNoErr);
    EXPECT_EQ(after.text, (*text.h)->str + 8);
    EXPECT_EQ(after.length, 5);
    // The text's own handle may get the part before the match.
    LText rest;
    EXPECT_EQ(MatchPattern(compiled.h, 13, (*text.h)->str, 4, &text.h, &match.h, &rest.h, nullptr, 0), kNoErr);
    EXPECT_EQ(text.Str(), "one two");
    EXPECT_EQ(rest.Str(), "three");
}

TEST(MatchPattern, SurvivesAnyCompiledPattern)
{
    // The literal with \xFF is split because the letters a, b and c would otherwise be read as
    // more hexadecimal digits.
    for (const std::string code : {"", "0", "0\xFF" "abc", "1", "`", "a", "X", "XX", "\x07", "0\0a"}) {
        const LText compiled(code);
        int32_t past;
        EXPECT_EQ(MatchPattern(compiled.h, 3, reinterpret_cast<const uint8_t*>("abc"), 0, nullptr, nullptr, nullptr, &past, 0), kNoErr);
    }
    EXPECT_EQ(MatchPattern(nullptr, 0, nullptr, 0, nullptr, nullptr, nullptr, nullptr, 0), kNoErr);
    EXPECT_EQ(MakePattern(1, reinterpret_cast<const uint8_t*>("a"), nullptr), kArgErr);
}

TEST(LexClass, KnowsTheKindsOfCharacters)
{
    // The samples sit near the borders of the classes: 13 is still white space and 14 a control
    // character, and from 128 on the class is 0.
    const std::pair<uint8_t, int32_t> cases[] = {{0, 1}, {9, 2}, {13, 2}, {14, 1}, {' ', 2}, {'!', 6}, {'0', 3}, {'Z', 4}, {'a', 5}, {'~', 6}, {127, 1}, {128, 0}};
    for (const auto& [c, kind] : cases)
        EXPECT_EQ(LexClass(c), kind) << int(c);
}
