/*
 * Checks searching, filtering, replacing and escaping with regular expressions, mostly by tables
 * of patterns with the results they must give. Offsets come back in pairs, first the whole match
 * and then each group, with -1 for what did not take part. RegExpReplace and EscapeRegExp change
 * the text in place, so each case starts with a new one. Several tests use long texts or patterns
 * with very many ways to match, where a simple search would take too long. The last test makes
 * random patterns and compares MatchRegExp with a plain PCRE2 search whose short cuts are turned
 * off.
 */
#include "services/strings/RegularExpressions.h"
#include "support/Texts.h"
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <utility>
#include <vector>
// Has to stand before the include. It makes names such as pcre2_compile mean the functions for
// 8-bit characters.
#define PCRE2_CODE_UNIT_WIDTH 8
#include <pcre2.h>

// Owns the array that a search hands out and releases it at the end of the scope. All reads
// through the handle, so it may only be called once a search has set it.
struct Offsets {
    Int32ArrayHandle h = nullptr;
    ~Offsets() { DSDisposeHandle(h); }
    std::vector<int32_t> All() const { return {(*h)->elements, (*h)->elements + (*h)->count}; }
};

// In the first case, "a(b)?c" matches "xac" from 1 to 3 without its group, so the pair of the
// group is -1, -1. A start outside of the text gives an error and no offsets. A zero byte gives an
// error too, but the match is still reported. An empty pattern gives 0, 0 even if the start is 1.
TEST(RegExp, FindsMatchesAndGroups)
{
    const struct {
        std::string pattern, subject;
        int32_t caseInsensitive, multiline, literal, start;
        MgErr err;
        std::vector<int32_t> offsets;
    } cases[] = {
        {"a(b)?c", "xac", 0, 0, 0, 0, kNoErr, {1, 3, -1, -1}},
        {"(b)(c)", "abcd", 0, 0, 0, 0, kNoErr, {1, 3, 1, 2, 2, 3}},
        {"B", "ab", 0, 0, 0, 0, kNoErr, {-1, -1}},
        {"B", "ab", 1, 0, 0, 0, kNoErr, {1, 2}},
        {"^b", "a\nb", 0, 0, 0, 0, kNoErr, {-1, -1}},
        {"^b", "a\nb", 0, 1, 0, 0, kNoErr, {2, 3}},
        {"a.", "a.ab", 0, 0, 1, 0, kNoErr, {0, 2}},
        {"a", "aa", 0, 0, 0, 1, kNoErr, {1, 2}},
        {"(?=b)a*b", "a1ba", 0, 0, 0, 0, kNoErr, {2, 3}},
        {"ab|A", "xAb", 0, 0, 0, 0, kNoErr, {1, 2}},
        {"A?ab", "xab", 0, 0, 0, 0, kNoErr, {1, 3}},
        {"a(?#or none)*b", "xb", 0, 0, 0, 0, kNoErr, {1, 2}},
        {"[ab]?(A)?+a", "xa", 0, 0, 0, 0, kNoErr, {1, 2, -1, -1}},
        {"(?s)(.*?a?)++b", "cb", 0, 0, 0, 0, kNoErr, {1, 2, 1, 1}},
        {"(.*)b", "ab\nab", 0, 0, 0, 1, kNoErr, {1, 2, 1, 1}},
        {".*\\R", "ab\r", 0, 0, 0, 0, kNoErr, {0, 3}},
        {"(a|^b){0}c", "xc", 0, 1, 0, 0, kNoErr, {1, 2, -1, -1}},
        {"", "aa", 0, 0, 0, 1, kNoErr, {0, 0}},
        {"a", "aa", 0, 0, 0, 3, kBadPatternErr, {}},
        {"a", "aa", 0, 0, 0, -1, kBadPatternErr, {}},
        {"(", "a", 0, 0, 0, 0, MgErr(-4614), {}},
        {std::string("b\0c", 3), "ab", 0, 0, 0, 0, kZeroInTextErr, {1, 2}},
        {"b", std::string("a\0b", 3), 0, 0, 0, 0, kZeroInTextErr, {2, 3}},
    };
    for (const auto& c : cases) {
        const LText pattern(c.pattern), subject(c.subject);
        Offsets offsets;
        EXPECT_EQ(MatchRegExp(pattern.h, subject.h, c.caseInsensitive, c.multiline, c.literal, c.start, &offsets.h), c.err) << c.pattern;
        // The offsets are read after failed searches as well, so an error has to leave an empty
        // array and not a null handle.
        EXPECT_EQ(offsets.All(), c.offsets) << c.pattern;
    }
    Offsets offsets;
    // A missing pattern and a missing text count as empty ones. Only the place for the offsets is
    // required.
    EXPECT_EQ(MatchRegExp(nullptr, nullptr, 0, 0, 0, 0, &offsets.h), kNoErr);
    EXPECT_EQ(offsets.All(), (std::vector<int32_t>{0, 0}));
    EXPECT_EQ(MatchRegExp(nullptr, nullptr, 0, 0, 0, 0, nullptr), kArgErr);
}

// The filter ignores case here, and a pattern that does not compile matches nothing. Many patterns
// hold letters that a match can do without: "abc?d" finds "abd", and "a(*ACCEPT)bcd" finds a lone
// "a". A quick check for letters that the text must contain may not demand these.
TEST(RegExp, FiltersAsItFinds)
{
    const struct {
        const char *pattern, *text;
        bool matches;
    } cases[] = {
        {"", "a", true}, {"(", "(", false}, {"^/B2$", "/b2", true}, {"^/b2$", "/b23", false}, {"(a|aa)+$", "aab", false},
        {"(?=b)a*b", "a1ba", true}, {"(ab|\\1?)c", "c", true}, {"(.*?a?)++b", "cb", true}, {"(?:a|b)c$", "abC", true},
        {"abc?d", "abd", true}, {"ab{0}c", "ac", true}, {"ab{0", "ab{0", true}, {"ab+c", "abbc", true}, {"abc|d", "d", true}, {"(ab|c)d", "cd", true},
        {"[]ab]cd", "]cd", true}, {"[^]ab]cd", "acd", false}, {"[[:digit:]x]yz", "1yz", true}, {"\\Qa|b\\E", "a|b", true}, {"a\\.b", "A.B", true},
        {"\\x61b", "ab", true}, {"a\\db", "a1b", true}, {"(?x)a b", "ab", true}, {"a(*ACCEPT)bcd", "a", true}, {"/line", "/lin", false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(RegExpFilter(LText(c.pattern).h, true).Matches(c.text), c.matches) << c.pattern;
}

// If a search takes too long, the text stays unchanged, even if other matches were found before.
TEST(RegExp, GivesUpOnEndlessSearches)
{
    // The limit is a global variable, so the test lowers it for itself and puts the usual value
    // back at the end.
    const uint64_t usual = std::exchange(gMostRegExpSteps, 100'000);
    // The "aac" in front matches at once. The 5000 letters behind it are followed by a "b", so the
    // nested repetition can split them in countless ways before it fails.
    const std::string all = "aac " + std::string(5000, 'a') + "b";
    LText text(all);
    int32_t count = 7, past = 7;
    // The first match was already found when the search gives up. Still the text is as before,
    // count is 0 and not 1, and past is -1. Both started as 7 to show that they are set.
    EXPECT_EQ(RegExpReplace(LText("(a+)+[$c]").h, LText("x").h, &text.h, 0, 0, 0, 0, 1, &count, &past), kMatchTooDeepErr);
    EXPECT_EQ(text.Str(), all);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(past, -1);
    gMostRegExpSteps = usual;
}

// Each search takes millions of steps, but no more than a second or two.
TEST(RegExp, FindsInLongLinesWhatTakesLong)
{
    std::string line = "{";
    for (int i = 0; line.size() < 5000; i++)
        line += "{\"id\":" + std::to_string(i) + ",\"name\":\"rotor\",\"value\":" + std::to_string(i * 7 % 1000) + "},";
    // Three of these cases have no match, and a search has to find that out without an error. The
    // 70 letters alone can be divided among the rounds of "(a+)*" in 2^69 ways, so trying them all
    // is out of the question.
    const struct {
        const char* pattern;
        std::string text;
        // In the second case the dot does not pass the line break. The match therefore starts one
        // character behind the long line, at its size plus 1.
        int32_t start;  // of the match
    } cases[] = {
        {".*\"status\":\"ok\".*", line, -1},
        {"(.*)error(.*)", line + "\nan error here", int32_t(line.size()) + 1},
        {"(a+)*b", std::string(70, 'a'), -1},
        {"(.*)error(.*)", std::string(1'000'000, 'r'), -1},
    };
    for (const auto& c : cases) {
        Offsets offsets;
        EXPECT_EQ(MatchRegExp(LText(c.pattern).h, LText(c.text).h, 0, 0, 0, 0, &offsets.h), kNoErr) << c.pattern;
        EXPECT_EQ(offsets.All().at(0), c.start) << c.pattern;
    }
}

// The usual pattern to find the commas that separate columns.
TEST(RegExp, ReplacesCommasOutsideOfQuotes)
{
    std::string table, result;
    for (int i = 0; table.size() < 16000; i++) {
        const std::string number = std::to_string(i), room = "room " + std::to_string(i % 7);
        table += number + ",\"pump, left\",12.5,\"ok\",\"" + room + "\"\n";
        result += number + "\t\"pump, left\"\t12.5\t\"ok\"\t\"" + room + "\"\n";
    }
    LText text(table);
    // A comma counts if an even number of quotes follows up to the end of the text. Each row has
    // six quotes: behind the comma in "pump, left" come five of them, and six more for each later
    // row, so the number stays odd. Each comma makes the search look at the whole rest of the
    // table.
    EXPECT_EQ(RegExpReplace(LText(",(?=(?:[^\"]*\"[^\"]*\")*[^\"]*$)").h, LText("\t").h, &text.h, 0, 0, 0, 0, 1, nullptr, nullptr), kNoErr);
    // Compared as a boolean, since a failed EXPECT_EQ would print both long tables.
    EXPECT_TRUE(text.Str() == result);
}

TEST(RegExp, FindsWhatStandsBehindLongWords)
{
    // Each line is one word of 200 letters. From each letter, "\w+" runs to the end of the word
    // and then steps back in search of "_end", which is only in the last line.
    std::string text;
    while (text.size() < 40000)
        text += std::string(200, 'a') + '\n';
    const auto start = int32_t(text.size());
    Offsets offsets;
    EXPECT_EQ(MatchRegExp(LText("(\\w+)_end").h, LText(text + "key_end").h, 0, 0, 0, 0, &offsets.h), kNoErr);
    // Two offsets for the match and two for the group. The test stops here if there are fewer,
    // before it reads them.
    ASSERT_EQ((*offsets.h)->count, 4);
    EXPECT_EQ((*offsets.h)->elements[0], start);
}

// Long texts are searched in pieces.
TEST(RegExp, FindsWhatLongTextsHold)
{
    // The middle part has 13 characters, so "word" starts at 5000, "next" at 5006, and the text
    // ends at 10013. The start of a piece may not count as the start of the text, so "^word" finds
    // nothing, while a look-behind still has to see the dot before the word. "w(*COMMIT)x" fails
    // at the "w" of "word" and may not go on to "wx".
    const std::string before(5000, '.'), text = before + "word; next wx" + before;
    const struct {
        const char* pattern;
        int32_t start, end;
    } cases[] = {
        {"(?<=\\.)\\w+;", 5000, 5005}, {"n\\w*.*", 5006, 10013}, {"^word", -1, -1}, {"\\Gword", -1, -1}, {"\\G\\.", 0, 1}, {"(*UTF)word", 5000, 5004}, {"$", 10013, 10013},
        {"(\\.*)*word", 0, 5004}, {"(?C)next", 5006, 5010}, {"w(*COMMIT)x", -1, -1},
    };
    for (const auto& c : cases) {
        Offsets offsets;
        EXPECT_EQ(MatchRegExp(LText(c.pattern).h, LText(text).h, 0, 0, 0, 0, &offsets.h), kNoErr) << c.pattern;
        EXPECT_EQ((*offsets.h)->elements[0], c.start) << c.pattern;
        EXPECT_EQ((*offsets.h)->elements[1], c.end) << c.pattern;
    }
}

TEST(RegExp, ReplacesManyLongCharacters)
{
    std::string text, result;
    for (int i = 0; i < 100000; i++) {
        // The second character takes two bytes in UTF-8, so each round adds three bytes here and
        // two to the result.
        text += "a\xC3\xA9";
        result += "ae";
    }
    LText all(text);
    int32_t count = 0, past = 0;
    // Each of the 100000 matches looks back at the letter before it. The text has 300000 bytes, so
    // moving or checking all of it for each match would take very long.
    EXPECT_EQ(RegExpReplace(LText("(*UTF)(?<=a)\xC3\xA9").h, LText("e").h, &all.h, 0, 0, 0, 0, 1, &count, &past), kNoErr);
    EXPECT_EQ(count, 100000);
    EXPECT_TRUE(all.Str() == result);
}

TEST(RegExp, ReplacesMatches)
{
    const struct {
        const char *pattern, *with, *text;
        bool all;
        const char* result;
        // The place behind the last inserted text, counted in the result: without its two "a",
        // "abab" becomes "bb" and past is 1. After an empty match of "x*" it is one more, so
        // "-a-b-" gives 6, but an empty pattern gives 5. Without a replacement it is -1.
        int32_t count, past;
        bool literal = false;
        int32_t start = 0;
    } cases[] = {
        {"o", "0", "foo", true, "f00", 2, 3},
        {"o", "0", "foo", false, "f0o", 1, 2},
        {"(\\w+) (\\w+)", "$2 $1", "ab cd", false, "cd ab", 1, 5},
        {"(\\w+) (\\w+)", "${2}x", "ab cd", false, "cdx", 1, 3},
        {"(\\w+) (\\w+)", "$3", "ab cd", false, "$3", 1, 2},
        {"(\\w+) (\\w+)", "\\$1", "ab cd", false, "$1", 1, 2},
        {"(b)", "${01}$0${2}${x$", "abc", false, "ab$0${2}${x$c", 1, 12},
        {"(b)", "${1", "abc", false, "a${1c", 1, 4},
        {"b", "x\\", "abc", false, "axc", 1, 2},
        {"", "-", "ab", true, "-a-b-", 3, 5},
        {"", "-", "ab", false, "-ab", 1, 1},
        {"", "-", "", true, "-", 1, 1},
        {"", "", "ab", true, "ab", 0, -1},
        {"x*", "-", "ab", true, "-a-b-", 3, 6},
        {"x*", "-", "ab", false, "-ab", 1, 2},
        {"x", "y", "abc", true, "abc", 0, -1},
        {"a", "", "abab", true, "bb", 2, 1},
        {"^a", "", "aaab", true, "b", 3, 0},          // the rest of the text counts as a new beginning
        {"(?<=a)b", "a", "abbb", true, "aaaa", 3, 4},  // inserted text counts for the next match
        {"d|(?<=(?<=aaa)bbb)c", "b", "aaabbdc", true, "aaabbbb", 2, 7},
        {"\\bb", "-b", "b b", true, "-b -b", 2, 5},
        {"a.", "x", "aba.", true, "abx", 1, 3, true},
        {"a", "x", "aaa", true, "axx", 2, 3, false, 1},
    };
    // "$1", "${2}" and "${01}" stand for groups. References to groups that the pattern lacks stay
    // as they are, and so do "$0" and an unclosed "${1". A backslash makes the next character
    // plain, and a single one at the end is dropped.
    for (const auto& c : cases) {
        const LText pattern(c.pattern), with(c.with);
        LText text(c.text);
        int32_t count, past;
        EXPECT_EQ(RegExpReplace(pattern.h, with.h, &text.h, 0, 0, c.literal, c.start, c.all, &count, &past), kNoErr) << c.pattern;
        EXPECT_EQ(text.Str(), c.result) << c.pattern << " by " << c.with;
        EXPECT_EQ(count, c.count) << c.pattern << " by " << c.with;
        EXPECT_EQ(past, c.past) << c.pattern << " by " << c.with;
    }
}

TEST(RegExp, LeavesTheTextAfterAnError)
{
    const LText bad("("), x("x"), back("(?=a)\\K");
    LText text("abc");
    // Values that no call would give, to show that a failed call sets both.
    int32_t count = 7, past = 7;
    EXPECT_EQ(RegExpReplace(bad.h, x.h, &text.h, 0, 0, 0, 0, 1, &count, &past), MgErr(-4614));
    EXPECT_EQ(text.Str(), "abc");
    EXPECT_EQ(count, 0);
    EXPECT_EQ(past, -1);
    EXPECT_EQ(RegExpReplace(x.h, x.h, nullptr, 0, 0, 0, 0, 1, &count, &past), kArgErr);
    // The start lies beyond the three characters of the text, which gives the same error as in a
    // search.
    EXPECT_EQ(RegExpReplace(x.h, x.h, &text.h, 0, 0, 0, 9, 1, &count, &past), kBadPatternErr);
}

TEST(RegExp, EscapesText)
{
    LText text("a.b-c(1)"), plain("abc"), empty("");
    // Works in place, and the text grows by one backslash for each special character. The hyphen
    // is one of them, as it has a meaning within brackets.
    EXPECT_EQ(EscapeRegExp(text.h), kNoErr);
    EXPECT_EQ(text.Str(), "a\\.b\\-c\\(1\\)");
    EXPECT_EQ(EscapeRegExp(plain.h), kNoErr);
    EXPECT_EQ(EscapeRegExp(empty.h), kNoErr);
    EXPECT_EQ(empty.Str(), "");
    EXPECT_EQ(EscapeRegExp(nullptr), kArgErr);
}

TEST(RegExp, ReplacesInTextOfLongCharacters)
{
    // The euro sign takes three bytes in UTF-8. The first pattern has to look back over two whole
    // characters. In the second, "c*" matches nothing before each sign, and the search has to go
    // on behind the whole sign and not in the middle of it.
    const struct {
        const char *pattern, *result;
    } cases[] = {
        {"(*UTF)(?<=\u20ac\u20ac)b", "\u20ac\u20ac-\u20ac\u20ac-"},
        {"(*UTF)c*(?=\u20ac)", "-\u20ac-\u20acb-\u20ac-\u20acb"},
    };
    for (const auto& c : cases) {
        const LText pattern(c.pattern), with("-");
        LText text("\u20ac\u20acb\u20ac\u20acb");
        EXPECT_EQ(RegExpReplace(pattern.h, with.h, &text.h, 0, 0, 0, 0, 1, nullptr, nullptr), kNoErr);
        EXPECT_EQ(text.Str(), c.result);
    }
}

namespace {

// Builds patterns by two methods that call each other: Choice joins sequences by "|", and Sequence
// may put another Choice in brackets. The generator is only referred to, so it has to outlive the
// object.
class RandomPattern {
public:
    explicit RandomPattern(std::mt19937* random) : m_random(*random) {}
    uint32_t Pick(uint32_t count) { return m_random() % count; }
    std::string Choice(int depth = 0)
    {
        std::string made = Sequence(depth);
        // Each further alternative is added with a chance of one third, so the loop ends soon.
        while (!Pick(3))
            made += "|" + Sequence(depth);
        return made;
    }

private:
    std::string Sequence(int depth)
    {
        constexpr const char* kItems[] = {"a", "b", "A", "1", ".", "[ab]", "[^a]", "\\d", "\\w", "ab"};
        constexpr const char* kCounts[] = {"", "", "", "*", "+", "?", "*?", "??", "{2}", "{0,2}", "*+", "?+"};
        // One sequence in six starts with an anchor, half of these with "^" and half with "\b".
        std::string made = Pick(6) ? "" : Pick(2) ? "^" : "\\b";
        for (uint32_t left = 1 + Pick(3); left; left--) {
            // Only depths 0 and 1 may open a group, so brackets are nested at most two deep and
            // the recursion ends.
            made += depth < 2 && !Pick(4) ? "(" + Choice(depth + 1) + ")" : kItems[Pick(std::size(kItems))];
            made += kCounts[Pick(std::size(kCounts))];
        }
        return made + (Pick(8) ? "" : "$");
    }

    std::mt19937& m_random;
};

// Searches from each place in turn, without any short cuts. Returns nothing if that takes too long.
std::vector<int32_t> SlowMatch(const std::string& pattern, const std::string& text, bool caseInsensitive)
{
    int error = 0;
    size_t place = 0;
    // Turns off the checks before a match, the treatment of a leading ".*" as an anchor, and the
    // automatic change to possessive repeats. What remains is the plain search that the results
    // are measured against.
    const uint32_t options = PCRE2_NO_START_OPTIMIZE | PCRE2_NO_DOTSTAR_ANCHOR | PCRE2_NO_AUTO_POSSESS | (caseInsensitive ? PCRE2_CASELESS : 0);
    pcre2_code* const code = pcre2_compile(PCRE2_SPTR(pattern.c_str()), pattern.size(), options, &error, &place, nullptr);
    pcre2_match_context* const limits = pcre2_match_context_create(nullptr);
    pcre2_set_match_limit(limits, 20'000);
    pcre2_match_data* const match = pcre2_match_data_create_from_pattern(code, nullptr);
    const int result = pcre2_match(code, PCRE2_SPTR(text.c_str()), text.size(), 0, 0, match, limits);
    // Any result below PCRE2_ERROR_NOMATCH is a real error, such as a reached limit, and gives an
    // empty list. No match gives a full list of -1 instead, so the caller can tell the two apart.
    std::vector<int32_t> offsets(result < PCRE2_ERROR_NOMATCH ? 0 : 2 * pcre2_get_ovector_count(match), -1);
    for (size_t i = 0; result > 0 && i < offsets.size(); i++)
        offsets[i] = int32_t(pcre2_get_ovector_pointer(match)[i]);  // PCRE2_UNSET becomes -1
    pcre2_match_data_free(match);
    pcre2_match_context_free(limits);
    pcre2_code_free(code);
    return offsets;
}

}  // namespace

TEST(RegExp, FindsWhatASlowSearchFinds)
{
    // The seed is fixed, so each run tests the same patterns and texts.
    std::mt19937 random(1);
    RandomPattern patterns(&random);
    for (int i = 0; i < 3000; i++) {
        const std::string pattern = patterns.Choice();
        std::string text;
        // A text has 0 to 11 characters. Small "a" and "b" stand twice among the eight, so they
        // come up more often and patterns match more often.
        for (uint32_t left = patterns.Pick(12); left; left--)
            text += "aabbAB1 "[patterns.Pick(8)];
        const bool caseInsensitive = patterns.Pick(2);
        const std::vector<int32_t> expected = SlowMatch(pattern, text, caseInsensitive);
        // The slow search gave up, so there is nothing to compare.
        if (expected.empty())
            continue;
        Offsets offsets;
        EXPECT_EQ(MatchRegExp(LText(pattern).h, LText(text).h, caseInsensitive, 0, 0, 0, &offsets.h), kNoErr) << pattern;
        EXPECT_EQ(offsets.All(), expected) << pattern << " in \"" << text << '"';
    }
}
