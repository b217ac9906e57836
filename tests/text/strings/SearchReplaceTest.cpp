/*
 * Checks replacing a given range of a string and replacing by search, once or throughout. Both
 * functions work on a handle passed by address, which becomes null when no text is left, and both
 * accept sources that point into the string itself. Positions outside the text are no error; they
 * are cut to fit or lead to no change.
 */
#include "text/strings/SearchReplace.h"
#include "support/FailingMemory.h"
#include "support/Texts.h"
#include <gtest/gtest.h>

TEST(ReplaceSubString, ExchangesAPartAndGivesItBack)
{
    const struct { const char *text, *added; int32_t offset, length; const char *result, *replaced; } cases[] = {
        {"hello", "EY", 1, 3, "hEYo", "ell"}, {"hello", "EYES", 1, 3, "hEYESo", "ell"}, {"ab", "c", 2, 5, "abc", ""},
        {"ab", "c", 3, 1, "ab", ""},          {"ab", "c", -1, 1, "ab", ""},             {"ab", "", 0, 9, "", "ab"},
        {"", "ab", 0, 0, "ab", ""},           {"ab", "c", 1, -4, "acb", ""},
    };
    // An offset equal to the length appends, and one beyond it or below 0 changes nothing. A
    // length is cut to the rest of the text, and a negative one counts as 0, so the added text is
    // just inserted. The old content of the replaced string is dropped even if nothing was taken
    // out.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.result);
        LText text(c.text), replaced("old");
        EXPECT_EQ(ReplaceSubString(&text.h, c.added, strlen(c.added), c.offset, c.length, &replaced.h), kNoErr);
        EXPECT_EQ(text.Str(), c.result);
        EXPECT_EQ(replaced.Str(), c.replaced);
        EXPECT_EQ(text.h == nullptr, !*c.result);
    }
    LText text("abcd");
    // The source "bcd" moves while the text grows from four characters to six.
    EXPECT_EQ(ReplaceSubString(&text.h, (*text.h)->str + 1, 3, 0, 1, nullptr), kNoErr);
    EXPECT_EQ(text.Str(), "bcdbcd");
    EXPECT_EQ(ReplaceSubString(nullptr, "", 0, 0, 0, nullptr), kArgErr);
}

TEST(SearchReplaceString, ReplacesOneOrAll)
{
    const struct {
        const char *text, *pattern, *added;
        int32_t start, all, ignoreCase;
        const char* result;
        int32_t count, past;
    } cases[] = {
        {"aXbXc", "X", "YY", 0, 1, 0, "aYYbYYc", 2, 6}, {"aXbXc", "X", "YY", 0, 0, 0, "aYYbXc", 1, 3},
        {"aXbXc", "X", "YY", 2, 1, 0, "aXbYYc", 1, 5},  {"aXbXc", "x", "Y", 0, 1, 1, "aYbYc", 2, 4},
        {"aXbXc", "x", "Y", 0, 1, 0, "aXbXc", 0, -1},   {"aXbXc", "Xb", "", 0, 1, 0, "aXc", 1, 1},
        {"aaa", "aa", "b", 0, 1, 0, "ba", 1, 1},        {"aaaaa", "aa", "bcd", 0, 1, 0, "bcdbcda", 2, 6},
        {"XX", "X", "", 0, 1, 0, "", 2, 0},             {"ab", "", "-", 0, 1, 0, "-a-b-", 3, 5},
        {"ab", "", "-", 1, 0, 0, "a-b", 1, 2},          {"ab", "", "-", 3, 1, 0, "ab", 0, 0},
        {"", "", "-", 0, 1, 0, "-", 1, 1},              {"", "a", "-", 0, 1, 0, "", 0, -1},
        {"ab", "b", "c", -5, 1, 0, "ac", 1, 2},         {"ab", "b", "c", 9, 1, 0, "ab", 0, -1},
        {"\xC4", "\xE4", "c", 0, 1, 1, "\xC4", 0, -1},
    };
    // The last number is the offset behind the last replacement in the new text: "aYYbYYc" gives
    // 6. An empty pattern matches before each character and at the end, so "ab" becomes "-a-b-".
    // Matches don't overlap, so "aaa" holds "aa" once. Only ASCII letters are compared without
    // case.
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.text) + " " + c.pattern + " " + c.added);
        LText text(c.text);
        // Both start at 9 to show that they are written even when nothing is found.
        int32_t count = 9, past = 9;
        EXPECT_EQ(SearchReplaceString(&text.h, c.pattern, strlen(c.pattern), c.added, strlen(c.added), c.start, c.all, c.ignoreCase, &count, &past),
                  kNoErr);
        EXPECT_EQ(text.Str(), c.result);
        EXPECT_EQ(count, c.count);
        EXPECT_EQ(past, c.past);
    }
}

TEST(SearchReplaceString, TakesPatternAndTextFromTheStringItself)
{
    LText text("abcab");
    uint8_t* const first = (*text.h)->str;
    // Pattern "a" and replacement "bc" lie in the text being rebuilt, so their first values must
    // be used for both matches.
    EXPECT_EQ(SearchReplaceString(&text.h, first, 1, first + 1, 2, 0, 1, 0, nullptr, nullptr), kNoErr);
    EXPECT_EQ(text.Str(), "bcbcbcb");
}

TEST(SearchReplaceString, SurvivesShortMemory)
{
    // One string serves for all rounds, so a failed round must leave "aXb" for the next.
    LText text("aXb");
    ForEachFailingAllocation([&] {
        const MgErr err = SearchReplaceString(&text.h, "X", 1, "YY", 2, 0, 1, 0, nullptr, nullptr);
        EXPECT_EQ(text.Str(), err ? "aXb" : "aYYb");
        return !err;
    });
}
