/*
 * Cuts texts into tokens and compares them with a written form such as "<a><+:0><b>". Tokens()
 * calls TokenizeString repeatedly with one offset, which moves on through the text and falls below
 * zero at the end. StringList and Cache own the handles that go into these calls; a Cache filled
 * by one call is handed to the next, with the same lists or with others.
 */
#include "services/strings/Tokenizer.h"
#include "support/Texts.h"
#include <gtest/gtest.h>
#include <vector>

// A list of strings in the form in which programs have it.
struct StringList {
    explicit StringList(const std::vector<std::string>& texts) : list(nullptr)
    {
        if (texts.empty() || LStrArrayResize(&list, int32_t(texts.size())))
            return;
        for (size_t i = 0; i < texts.size(); i++)
            (void)LStrFromPtr(&(*list)->elements[i], int32_t(texts[i].size()), texts[i].data());
    }
    ~StringList() { (void)LStrArrayResize(&list, 0); }
    LStrArrayHandle list;
};

struct Cache : TokenizeCache {
    Cache() : TokenizeCache{} {}
    ~Cache()
    {
        for (int32_t** handle : {operatorOrder, delimiterOrder, firstWithByte})
            DSDisposeHandle(handle);
    }
};

// Returns "text:index" for each token.
static std::string Tokens(const std::string& text, StringList& delimiters, StringList& operators, bool emptyTokens, TokenizeCache* cache)
{
    std::string all;
    LText token;
    int32_t offset = 0;
    // At most 20 calls are made, so a tokenizer that does not move on still ends the test. Tokens
    // that are no operator have an index below zero, which is not written.
    for (int32_t i = 0, index = 0; offset >= 0 && i < 20; i++) {
        EXPECT_EQ(TokenizeString(reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()), &delimiters.list, operators.list,
                                 &offset, emptyTokens, &token.h, &index, cache),
                  kNoErr);
        if (index != kNoToken)
            all += "<" + token.Str() + (index >= 0 ? ":" + std::to_string(index) : "") + ">";
    }
    return all;
}

TEST(Tokenizer, CutsTexts)
{
    // Without delimiters, white space divides. "%d" takes a sign along, giving "-12", unless "-"
    // is an operator itself; then the sign stands alone and 12 follows. "<<=" wins over the
    // shorter "<<" and "<". Empty entries match nothing but keep their place, so "b" has index 1.
    const struct {
        std::string text;
        std::vector<std::string> delimiters, operators;
        bool emptyTokens;
        std::string tokens;
    } cases[] = {
        {"a+b", {}, {"+"}, false, "<a><+:0><b>"},
        {"x = -12", {}, {"=", "%d"}, false, "<x><=:0><-12:1>"},
        {"x = -12", {}, {"=", "%d", "-"}, false, "<x><=:0><-:2><12:1>"},
        {"x=+1", {}, {"%d", "+", "="}, false, "<x><=:2><+:1><1:0>"},
        {"a,,b", {","}, {}, false, "<a><b>"},
        {"a,,b", {","}, {}, true, "<a><><b>"},
        {"a,", {","}, {}, true, "<a><>"},
        {"a,", {","}, {}, false, "<a>"},
        {"a,,b,c", {",", ",,"}, {}, true, "<a><b><c>"},
        {"foo(bar", {}, {"%s("}, false, "<foo(:0><bar>"},
        {" two  words\t", {}, {}, false, "<two><words>"},
        {"a b", {""}, {"", "b"}, false, "<a><b:1>"},
        {"a<<=b", {}, {"<", "<<", "<<=", "="}, false, "<a><<<=:2><b>"},
        {"50% of", {}, {"%%", "%"}, false, "<50><%:0><of>"},
        {"1.5e3;0x", {";"}, {"%f"}, false, "<1.5e3:0><0:0><x>"},
        {"", {}, {}, false, ""},
        {"", {","}, {}, true, "<>"},
    };
    for (const auto& c : cases) {
        StringList delimiters(c.delimiters), operators(c.operators);
        EXPECT_EQ(Tokens(c.text, delimiters, operators, c.emptyTokens, nullptr), c.tokens) << c.text;
        Cache cache;
        // The second round uses the cache that the first one filled and must give the same tokens.
        for (int i = 0; i < 2; i++)
            EXPECT_EQ(Tokens(c.text, delimiters, operators, c.emptyTokens, &cache), c.tokens) << c.text;
    }
}

// The time must grow with the length of the text, not with its square, which would take minutes here.
TEST(Tokenizer, TakesTimeInProportion)
{
    constexpr size_t kLong = 400000;
    const struct {
        std::string part;
        const char* pattern;
    } cases[] = {{"1", "%d;"}, {"1", "%f;"}, {"A", "%x;"}, {"a1", "%s("}, {"1", "%d%d;"}, {" ", "%d"}, {"a", "a%s("}};
    for (const auto& c : cases) {
        std::string text;
        while (text.size() < kLong)
            text += c.part;
        StringList delimiters({","}), operators({c.pattern});
        // The text lacks something the pattern asks for, so a search from each place could run to
        // the end of the text and still fail.
        EXPECT_EQ(Tokens(text, delimiters, operators, false, nullptr), "<" + text + ">") << c.pattern;
        const std::string end = c.pattern[2] == 's' ? "(" : ";";
        // Of the rows above, only "%d;" and "%f;" pass this condition; with the end added, the
        // same digits form one operator.
        if (std::string_view(c.pattern).ends_with(end) && c.part == "1" && c.pattern[2] != '%') {
            EXPECT_EQ(Tokens("x" + text + end, delimiters, operators, false, nullptr), "<x><" + text + end + ":0>") << c.pattern;
        }
    }
}

// The number after the first point ends at another place than one that begins before it.
TEST(Tokenizer, ReadsLongNumbersFromEachPlaceAnew)
{
    const std::string digits(100, '1');
    StringList none({}), operators({"%f;"});
    // From the first point the number ends at the second one, where ";" is absent. From the first
    // digit it runs through ".5" to the ";" and fits.
    EXPECT_EQ(Tokens("." + digits + ".5;", none, operators, false, nullptr), "<.><" + digits + ".5;:0>");
}

TEST(Tokenizer, FindsNothingOutsideTheText)
{
    // The offsets lie before the start, at the end and behind it; INT32_MAX would overflow if
    // anything were added to it.
    for (int32_t offset : {-1, 3, 4, INT32_MAX}) {
        int32_t index = 0;
        LText token("old");
        EXPECT_EQ(TokenizeString(reinterpret_cast<const uint8_t*>("abc"), 3, nullptr, nullptr, &offset, 0, &token.h, &index, nullptr), kNoErr);
        EXPECT_EQ(index, kNoToken);
        EXPECT_EQ(offset, -1);
        EXPECT_EQ(token.Str(), "");
    }
}

// The program's list may have become shorter since the cache was made.
TEST(Tokenizer, SurvivesTheCacheOfAnotherList)
{
    Cache cache;
    StringList many({"a", "b", "c", "%d"}), one({"c"}), none({});
    Tokens("abc1", many, many, false, &cache);
    // Which tokens a cache of other lists yields is left open; it is only checked that the result
    // begins with one.
    EXPECT_EQ(Tokens("xbc", one, one, false, &cache).substr(0, 1), "<");
    Tokens("abc1", none, one, false, &cache);
}
