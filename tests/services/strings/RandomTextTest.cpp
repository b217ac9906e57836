// Random formats, texts and patterns. With the sanitizer, they find reads beyond the end.
#include "core/JQExcept.h"
#include "services/strings/MatchPattern.h"
#include "services/strings/RegularExpressions.h"
#include "services/strings/TimeValues.h"
#include "services/strings/Tokenizer.h"
#include "services/strings/ValueFormatter.h"
#include "services/strings/ValueScanner.h"
#include "support/CallCosts.h"
#include "support/DebugLines.h"
#include "support/Texts.h"
#include "text/times/TimeManager.h"
#include "text/times/TimeRoutines.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/DataPtr.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <gtest/gtest.h>
#include <random>

namespace {

// Source of random texts for the tests below. All draws of a test come from one generator, so an
// additional draw changes each text that follows it.
class RandomText : public testing::Test {
protected:
    // Gives 0 to longest characters, the empty text included. The set must not be empty, and a
    // character that stands in it several times is drawn more often.
    std::string Make(std::string_view characters, size_t longest)
    {
        std::string text(m_random() % (longest + 1), 0);
        for (char& c : text)
            c = characters[m_random() % characters.size()];
        return text;
    }

    std::mt19937 m_random{SeedOfRun(42)};
};

// A value of any of the tested types, at first all zero. The destructor releases what a scan has
// put into it, such as the handle of a string, so each value needs its type for as long as it
// lives.
struct SomeValue {
    TDR type;
    alignas(8) uint8_t bytes[16] = {};

    explicit SomeValue(const TDR& valueType) : type(valueType) {}
    ~SomeValue() { JQDataPtr(type, bytes).Deflate(); }
};

}  // namespace

TEST_F(RandomText, FormatsAndScansWithoutHarm)
{
    // Paths and time stamps are among the types below, so both parts are set up before any value
    // is made.
    TimeMgrInit();
    ASSERT_EQ(PathRef::Init(), kNoErr);
    DebugLines lines;
    TDWUnits units;
    units << std::pair(3, 1);
    TDWFloat32 length;
    length.SetUnits(TDRUnits(units));
    // Ten types. The enum has an item that is the beginning of another one, so the text "on" may
    // be a whole item or only a part of one.
    const TDR types[] = {GetiB(), GetuQ(), GetfD(), GetcS(), TDRFloat32(length), GetBoolTD(), GetStringTD(), GetPathTD(), GetATime128TD(),
                         TDRUInt8(TDREnum(TDWEnum() << "on" << "online"), nullptr)};
    for (Rounds rounds(4000); rounds.GoOn();) {
        // Four of the 43 characters are percent signs, so a format of 14 characters often holds
        // one or more items. With a single one, most formats would be plain text.
        const std::string format = Make("%%%%$-+^0#._{}<>lbdefgopstTuxYHMSm[]\\;,129 ", 14);
        // The letters are those of words such as "online" and "true", so that some of the texts
        // can be read as an enum or a boolean.
        const std::string text = Make("0123456789.,-+ eEikmonlinetruTRUEfF/:\n\r\t", 20);
        for (const TDR& type : types) {
            SomeValue value(type);
            ExpectLittle(format, format.size() + text.size(), 0, [&] {
                // The result counts the characters that were not read. A count below zero or above
                // the length would mean that the scan had left the text.
                const int32_t left = ScanSingleValue(type, format, text, nullptr, value.bytes);
                EXPECT_TRUE(left >= 0 && left <= int32_t(text.size())) << format;
                std::string made;
                // Prints whatever the scan has left in the value. A random format may well not fit
                // the type, so error codes up to kMemErr are accepted.
                EXPECT_LE(FormatValue(type, value.bytes, format, &made), kMemErr) << format;
            });
        }
    }
}

// Any 16 bytes may be passed as a date.
TEST_F(RandomText, DatesAreWritten)
{
    TimeMgrInit();
    for (Rounds rounds(2000); rounds.GoOn();) {
        const LText format(Make("%%%%%%%%<>#123.aAbBcdDHIjmMpSTuUwWxXyYzZ: ", 24));
        // The 64 bits become signed before the shift by 0 to 63 places, so the sign survives.
        // Dates on both sides of the zero point come up, from very near to very far: a shift of 63
        // leaves only 0 or -1.
        ATime128 time = ATime128::FromParts(int64_t(uint64_t(m_random()) << 32 | m_random()) >> m_random() % 64, m_random());
        ExpectLittle(format.Str(), format.Str().size(), 0, [&] {
            LText text;
            (void)FormatDateTimeString(format.h, NumType(kTimeStampCode), &time, int32_t(m_random() % 2), &text.h);
        });
    }
}

TEST_F(RandomText, IsSearchedAndReplacedInTime)
{
    for (Rounds rounds(300); rounds.GoOn();) {
        const LText pattern(Make("abc()[]{}*+?|.^$\\wdsb12,:=!<>", 12)), with(Make("ab$1{}2\\", 6));
        // Half of the texts consist of only two letters. Repeated groups can split such long runs
        // in very many ways, which is the costly case for a search.
        const std::string text = Make(m_random() % 2 ? "ab" : "abc 12,\n", 2000);
        ExpectLittle(pattern.Str() + " in " + text, text.size(), 0, [&] {
            const LText subject(text);
            Int32ArrayHandle offsets = nullptr;
            (void)MatchRegExp(pattern.h, subject.h, int32_t(m_random() % 2), int32_t(m_random() % 2), 0, 0, &offsets);
            DSDisposeHandle(offsets);
        });
        ExpectLittle(pattern.Str() + " replaced in " + text, text.size(), 0, [&] {
            // The replacement changes its text in place, so it works on a copy of its own and not
            // on the text that was searched.
            LText subject(text);
            (void)RegExpReplace(pattern.h, with.h, &subject.h, 0, 0, 0, 0, true, nullptr, nullptr);
        });
    }
}

// A pattern and the equal regular expression must find the same match: the first possible one, with each item as long as possible.
TEST_F(RandomText, IsMatchedAsByRegularExpressions)
{
    uint32_t compared = 0;
    Rounds rounds(200);
    while (rounds.GoOn()) {
        std::string pattern;
        for (uint32_t items = 1 + m_random() % 9; items; items--) {
            static constexpr const char* kItems[] = {"a", "b", ".", "[ab]", "[^a]", "[a-c]"};
            // The star and the question mark stand here twice, so two of three items may also
            // match nothing.
            static constexpr const char* kTimes[] = {"", "*", "+", "?", "*", "?"};
            pattern += std::string(kItems[m_random() % 6]) + kTimes[m_random() % 6];
        }
        if (m_random() % 4 == 0)
            pattern += "$";
        const std::string text = Make(m_random() % 2 ? "ab" : "aaaaaab", 400);
        const LText given(pattern), subject(text);
        LText compiled, match;
        int32_t past = 0;
        ASSERT_EQ(MakePattern(int32_t(pattern.size()), (*given.h)->str, &compiled.h), kNoErr);
        ASSERT_EQ(MatchPattern(compiled.h, int32_t(text.size()), (*subject.h)->str, 0, nullptr, &match.h, nullptr, &past, 0), kNoErr);
        Int32ArrayHandle offsets = nullptr;
        // A search that ends with an error gives nothing to compare with. Such a round is passed
        // over and not counted.
        if (!MatchRegExp(given.h, subject.h, 0, 0, 0, 0, &offsets)) {
            const int32_t start = (*offsets)->elements[0], end = (*offsets)->elements[1];
            // For "b?$" in "aa", the expression finds an empty match at 2, the length of the text.
            // So the pattern has to report no match: past is -1 and the match is empty.
            const bool isFound = start >= 0 && start < int32_t(text.size());  // a match of ours has to start before the end of the text
            EXPECT_EQ(past, isFound ? end : -1) << pattern << " in " << text;
            EXPECT_EQ(match.Str(), isFound ? text.substr(size_t(start), size_t(end - start)) : "") << pattern << " in " << text;
            compared++;
        }
        DSDisposeHandle(offsets);
    }
    // Without this check, the test would pass even if nearly all searches failed and nothing was
    // compared.
    EXPECT_GT(compared, rounds.Count() / 2);
}

TEST_F(RandomText, IsCutToTheEnd)
{
    const LText plus("+"), number("%d"), name("%s("), real("%g"), comma(","), two(",,");
    for (int round = 0; round < 2000; round++) {
        LStrArrayHandle operators = nullptr, delimiters = nullptr;
        ASSERT_EQ(LStrArrayResize(&operators, 4), kNoErr);
        ASSERT_EQ(LStrArrayResize(&delimiters, 2), kNoErr);
        const LStrHandle some[] = {plus.h, number.h, name.h, real.h, comma.h, two.h};
        // Each entry is empty with a chance of one half, so the tokenizer meets lists with gaps
        // and lists without any string.
        for (int i = 0; i < 4; i++)
            (*operators)->elements[i] = m_random() % 2 ? some[i] : nullptr;
        for (int i = 0; i < 2; i++)
            (*delimiters)->elements[i] = m_random() % 2 ? some[4 + i] : nullptr;
        const std::string text = Make("a1+-., (%eE\n", 12);
        int32_t offset = 0, index = 0, tokens = 0;
        // The offset becomes negative at the end of the text. A text has at most 12 characters, so
        // 40 calls are plenty, and the bound ends the loop if the offset stops moving.
        for (; offset >= 0 && tokens < 40; tokens++)
            EXPECT_EQ(TokenizeString(reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()), &delimiters, operators, &offset,
                                     round % 2, nullptr, &index, nullptr),
                      kNoErr);
        EXPECT_LT(tokens, 40) << text;
        std::fill_n((*operators)->elements, 4, nullptr);  // these strings belong to other lists
        std::fill_n((*delimiters)->elements, 2, nullptr);
        (void)LStrArrayResize(&operators, 0);
        (void)LStrArrayResize(&delimiters, 0);
    }
}
