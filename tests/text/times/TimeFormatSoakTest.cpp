// Random formats and texts: each function ends and reads nothing beyond its text. What was printed with
// a format can be read with it.
#include "core/memory/MemoryManager.h"
#include "support/Sequences.h"
#include "text/strings/StringUtils.h"
#include "text/times/TimeText.h"
#include "text/times/TimeZone.h"
#include <gtest/gtest.h>
#include <random>

// Within a test the draws come from one generator, so an added or reordered draw changes the
// inputs that follow it.
class TimeFormatSoak : public testing::Test {
protected:
    // Joins none to nine pieces. Pieces may be broken codes such as a lone "%#", and the text can
    // be empty.
    std::string Random(std::initializer_list<const char*> pieces)
    {
        std::string text;
        for (uint32_t i = m_random() % 10; i > 0; --i)
            text += pieces.begin()[m_random() % pieces.size()];
        return text;
    }

    std::mt19937 m_random{SeedOfRun(1)};
};

// Makes a copy, so that the sanitizer notices a read beyond the end.
static JQSubString View(const std::vector<char>& text) { return JQSubString(text.data(), int32_t(text.size())); }
// The vector holds the characters alone, without the null that a std::string keeps behind them and
// that would hide a read of one byte too many.
static std::vector<char> Bytes(const std::string& text) { return std::vector<char>(text.begin(), text.end()); }

TEST_F(TimeFormatSoak, AnyFormatAndAnyTextComeToAnEnd)
{
    const TimeZone zone(kBerlin);
    TimeMgrInit();
    LStrHandle text = nullptr;
    for (Rounds rounds(1000); rounds.GoOn();) {
        const int32_t i = int32_t(rounds.Count());
        const auto format = Bytes(Random({"%", "%#", "%3", ".2", "%%", "<", ">", "%<%H:%M>", "T", "t", "f", "H", "M", "S", "u",
                                          "%Y", "%c", "%x", "%X", "%b", "%p", "%Z", "%z", "%j", "D", "W", "-", ";", " "}));
        const auto input = Bytes(Random({"1", "23", "2009", ":", "-", "+", ".5", " ", "Mar", "march", "PM", "YYYY", "inf"}));
        FormatStringParser parser(View(format));
        for (parser.Restart(); parser.HasMore(); parser.Next())
            if (!parser.IsLiteral())
                (void)GetExpandedTimeFormat(&parser, View(input), &text, 1.5);
        // The cast makes about half of the draws negative, so the times lie up to 68 years before
        // or after 1970.
        const ATime128 t = k1970Time + ATime128(int32_t(m_random()));
        (void)AbsTimeToText(View(format), &t, &text, 0, 5, i & 1);
        (void)RelTimeToText(View(format), nullptr, &text, 0, double(t));
        ATime128 read = t;
        double seconds;
        // Gives -1 to 10, so reading also starts before the text and beyond its end. The results
        // of the calls are ignored, but the offset must come back within the text even after an
        // error.
        int32_t offset = int32_t(m_random() % 12) - 1;
        (void)TextToAbsTime(View(format), View(input), &offset, &read, i & 1);
        ASSERT_TRUE(offset >= 0 && offset <= int32_t(input.size()));
        (void)TextToRelTime(View(format), View(input), &offset, &seconds);
        ASSERT_TRUE(offset >= 0 && offset <= int32_t(input.size()));
    }
    DSDisposeHandle(text);
    TimeMgrUninit();
}

TEST_F(TimeFormatSoak, PrintedTimesAreReadBack)
{
    TimeMgrInit();
    // Each format holds a full date and time with nine digits of the second. The last one has no
    // separators in %H%M%S, which works because these fields take at most two digits.
    const char* formats[] = {"%Y-%m-%d %H:%M:%S%9u", "%d %B %Y, %I:%M:%S%9u %p", "%j/%Y %H.%M.%S%9u", "%a %b %d %H%M%S%9u %Y"};
    for (Rounds rounds(1000); rounds.GoOn();) {
        const int32_t i = int32_t(rounds.Count());
        const TimeZone zone(i & 1 ? kNewYork : kSydney);
        // A time from January 5, 1960 to 2368, but not in the hour that is repeated at the end of daylight-saving time.
        const ATime128 t = ATime128::FromParts(1767571200 + int64_t(m_random()) * 3, uint64_t(m_random()) << 32);
        struct tm fields;
        ASSERT_EQ(ATime128ToTm(t, &fields, nullptr, 0), 0);
        // New York repeats the hour from 1 and Sydney the hour from 2, and a printed time there
        // would stand for two moments. Both hours are skipped on every day, which spares a look at
        // the date.
        if (fields.tm_hour == 1 || fields.tm_hour == 2)
            continue;
        LStrHandle text = nullptr;
        // Starts at another time than t, so that a field that was not read shows up as a
        // difference.
        ATime128 read = k1970Time;
        int32_t offset = 0;
        const JQSubString format(formats[m_random() % std::size(formats)]);
        ASSERT_EQ(AbsTimeToText(format, &t, &text, 0, 9, 0), kNoErr);
        ASSERT_EQ(TextToAbsTime(format, JQSubString(text), &offset, &read, 0), kNoErr);
        EXPECT_NEAR(double(read - t), 0, 1e-8) << StdStringFromLStr(text);
        DSDisposeHandle(text);
    }
    TimeMgrUninit();
}
