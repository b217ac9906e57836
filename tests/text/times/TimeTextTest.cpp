/*
 * Checks printing times by a format and reading them back, for absolute times and for spans of
 * seconds. The tables go from a single field, read with IterText, to whole texts, read with
 * TextToAbsTime and TextToRelTime from an offset that the call moves on. Expected local times
 * depend on the zone object in scope, so it has to be made before the first call. The fixture
 * starts the time manager for each test and stops it afterwards. The last test takes one format
 * through expanding, printing and reading while allocations fail.
 */
#include "core/memory/MemoryManager.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "text/strings/StringUtils.h"
#include "text/times/TimeText.h"
#include "text/times/TimeZone.h"
#include <cmath>
#include <gtest/gtest.h>

class TimeText : public testing::Test {
protected:
    TimeText() { TimeMgrInit(); }
    ~TimeText() { TimeMgrUninit(); }
};

static ATime128 Since1970(int64_t seconds, double fraction = 0)
{
    // The double goes through ATime128 to get its fraction in units of 2^-64, which is then joined
    // with the whole seconds.
    return k1970Time + ATime128::FromParts(seconds, ATime128(fraction).GetFraction());
}

constexpr int64_t kAfternoon = 1236258305;  // 2009-03-05 13:05:05 UTC

// Turns an error into a text as well, so that a table can expect either.
static std::string Print(const char* format, const ATime128& t, int32_t utc, int32_t fractionDigits = 0)
{
    LStrHandle text = nullptr;
    const MgErr err = AbsTimeToText(JQSubString(format), &t, &text, 0, fractionDigits, utc);
    // The tests pass 1 where the handle is not used again, and no DSDisposeHandle follows there.
    const std::string made = StdStringFromLStr(text, 1);
    return err ? "error " + std::to_string(err) : made;
}

TEST_F(TimeText, PrintsEveryCode)
{
    const TimeZone zone(kBerlin);
    // "#" drops the leading zero. %p is empty beside the 24-hour %H, an unknown code such as %Q
    // prints nothing, and %u without a number of digits leaves just the point.
    const std::pair<const char*, const char*> cases[] = {
        {"%Y-%m-%d %H:%M:%S", "2009-03-05 13:05:05"},
        {"%#d.%#m.%y %#H:%#M", "5.3.09 13:5"},
        {"%I %p", "01 PM"},
        {"%H %p", "13 "},
        {"%a %A %b %B", "Thu Thursday Mar March"},
        {"%j %U %W %w", "064 09 09 4"},
        {"%D|%%|%Q", "|%|%Q"},
        {"%Z%z", "UTC00:00:00"},
        {"%S%3u", "05.500"},
        {"%S%u", "05."},
    };
    for (const auto& [format, text] : cases)
        EXPECT_EQ(Print(format, Since1970(kAfternoon, 0.5), 1), text) << format;
    EXPECT_EQ(Print("%H %Z %z", Since1970(kAfternoon), 0), "14 CET 01:00:00");
    // This is 23:00 UTC on July 25, 2009, so summer time moves it to 01 on the next day.
    EXPECT_EQ(Print("%H %Z %z", Since1970(1248562800), 0), "01 CEST 02:00:00");
    const TimeZone newYork(kNewYork);
    EXPECT_EQ(Print("%H %Z %z", Since1970(kAfternoon), 0), "08 EST -05:00:00");
    // The moment lies beyond 2^31 seconds after 1970, so this also covers zone rules for times
    // that 32 bits cannot hold.
    EXPECT_EQ(Print("%Y %Z %z", Since1970(2540246400, 0.5), 0), "2050 EDT -04:00:00");
}

TEST_F(TimeText, WorksFractionsOutToTheDigitsOfTheValue)
{
    const ATime128 t = Since1970(0, 0.9996);
    EXPECT_EQ(Print("%3u", t, 1, 0), ".999");  // 0.9996 + 0.00098 would be more than 1
    // With no digits in the value, 0.1234 + 0.00098 = 0.12438 is cut to .124. With 5 or 19 digits
    // nothing that large is added, and .123 remains.
    EXPECT_EQ(Print("%3u", Since1970(0, 0.1234), 1, 0), ".124");
    EXPECT_EQ(Print("%3u", Since1970(0, 0.1234), 1, 5), ".123");
    EXPECT_EQ(Print("%3u", Since1970(0, 0.1234), 1, 19), ".123");
    EXPECT_EQ(Print("%20u", Since1970(0, 0.5), 1, 19), ".50000000000000000000");
}

TEST_F(TimeText, PrintsPlaceholdersForTimesThatCannotBeReadBack)
{
    // Both modes give the same placeholders, just outside either limit as well as far away. The
    // reader knows these words and leaves the time's fields as they were.
    for (const int32_t utc : {0, 1})
        for (const ATime128& t : {kMinParsedTime - ATime128(1), kMaxParsedTime + ATime128(1), ATime128(1e18)}) {
            EXPECT_EQ(Print("%Y-%m-%d %H:%2u %A %b %p %z", t, utc), "YYYY-MM-DD 00:.00 LWkNm SMnNm PM 00:00:00");
        }
    // Zero seconds is the start of 1904. In local mode it counts as a time that was never set,
    // while in UTC it is printed as a date.
    EXPECT_EQ(Print("%H:%M %m/%d/%Y", ATime128(), 0), "00:00 MM/DD/YYYY") << "a time stamp that was never set has the wrong text";
    EXPECT_EQ(Print("%H:%M %m/%d/%Y", ATime128(), 1), "00:00 01/01/1904");
    DebugLines lines;
    EXPECT_EQ(Print("[%x]", Since1970(0), 1), "[]");
    EXPECT_EQ(lines.Take(), std::vector<DebugLine>({{kDWarnInternal, "Call GetExpandedTimeFormat before calling AbsTimeToText"}}));
}

TEST_F(TimeText, ChangesNothingWhenItCannotPrint)
{
    const TimeZone zone(kBerlin);
    const ATime128 known = Since1970(0);
    LStrHandle text = NewLStrFromStdString("old");
    // The format is good up to its end, so an early write of the year would show in the old text.
    EXPECT_EQ(AbsTimeToText(JQSubString("%Y%#"), &known, &text, 0, 0, 0), kArgErr);
    EXPECT_EQ(RelTimeToText(JQSubString("%S%Q"), nullptr, &text, 0, 1), kArgErr);
    EXPECT_EQ(RelTimeToText(JQSubString("%S%2147483647u"), nullptr, &text, 0, 1), kArgErr);
    EXPECT_EQ(StdStringFromLStr(text), "old");
    // The fourth argument is now 1, which appends to the text instead of replacing it.
    EXPECT_EQ(AbsTimeToText(JQSubString("%Y"), &known, &text, 1, 0, 0), kNoErr);
    EXPECT_EQ(RelTimeToText(JQSubString(" %S"), nullptr, &text, 1, 7), kNoErr);
    EXPECT_EQ(StdStringFromLStr(text, 1), "old1970 07");
}

TEST_F(TimeText, SplitsRelativeTimesIntoTheirUnits)
{
    // The largest unit in the format takes all that is above it, so 3725 seconds are 62:05 without
    // %H. What is below the smallest unit is cut off, not rounded: 3599.9999999999995 gives 59
    // seconds. The sign is printed once, in front, even for -0.5. Infinity stands in the first
    // unit and leaves zeros in the others.
    const struct {
        const char* format;
        double seconds;
        const char* text;
    } cases[] = {
        {"%M:%S", 3725, "62:05"},
        {"%H:%M:%S", -3725, "-01:02:05"},
        {"%#H:%M:%S%3u", 3725.25, "1:02:05.250"},
        {"%S%3u", 1.9999, "01.999"},  // never carried into the seconds
        {"%S%3u", -0.5, "-00.500"},
        {"%W %D %H", 2 * 604800 + 86400 * 3 + 7200 + 3599, "02 03 02"},
        {"%D days%%", 1e9, "11574 days%"},
        {"%H%M%S", 3599.9999999999995, "005959"},
        {"%S%u%d", 5, "05"},
        {"%H:%M:%S%1u", INFINITY, "inf:00:00.0"},
        {"%S", -INFINITY, "-inf"},
    };
    for (const auto& c : cases) {
        LStrHandle text = nullptr;
        ASSERT_EQ(RelTimeToText(JQSubString(c.format), nullptr, &text, 0, c.seconds), kNoErr);
        EXPECT_EQ(StdStringFromLStr(text, 1), c.text) << c.format;
    }
}

TEST_F(TimeText, HasAsManyDigitsOfAFractionAsWereAskedFor)
{
    DebugLines lines;
    // With minDigits 0 the fraction 0.1236 gives .124, with 6 it is cut to .123. 0.9996 stays at
    // .999, because a carry would have to change seconds that are already printed. A value outside
    // 0 to 1 is reported: 2.75 still gives its .75, the others zeros.
    const struct {
        double fraction;
        int32_t digits, minDigits;
        std::string text;
        bool isReported;
    } cases[] = {
        {0.25, 3, 0, ".250", false},
        {0.1236, 3, 0, ".124", false},
        {0.1236, 3, 6, ".123", false},
        {0.9996, 3, 0, ".999", false},
        {0.5, 0, 0, "", false},
        {0.5, 100, 0, ".5" + std::string(99, '0'), false},
        {2.75, 2, 0, ".75", true},
        {-0.5, 2, 0, ".00", true},
        {NAN, 2, 0, ".00", true},
        {INFINITY, 2, 0, ".00", true},
    };
    for (const auto& c : cases) {
        LStrHandle text = nullptr;
        ASSERT_EQ(FractionText(&text, c.digits, 0, c.minDigits, c.fraction), kNoErr);
        EXPECT_EQ(StdStringFromLStr(text, 1), c.text) << c.fraction;
        // Compared for good values too, so that a needless report fails the test.
        EXPECT_EQ(lines.Take(), c.isReported ? std::vector<DebugLine>({{kDWarn, "Bad fractions"}}) : std::vector<DebugLine>());
    }
}

// What IterText finds at the beginning of the text.
struct Found {
    // 0 for a field that was read, 154 for a placeholder, and a negative number for an error,
    // which differs from field to field.
    int32_t status;
    double value;
    ptrdiff_t length;
    friend bool operator==(const Found&, const Found&) = default;
    // GoogleTest finds this by the argument's type and uses it in its failure messages.
    friend void PrintTo(const Found& f, std::ostream* out) { *out << f.status << ' ' << f.value << ' ' << f.length; }
};

static Found Read(TimeFormatParser&& parser, const std::string& text)
{
    const auto* start = reinterpret_cast<const uint8_t*>(text.data());
    const uint8_t* cursor = start;
    TimeTextField found;
    // Puts the parser on the first piece of the format before a field is read.
    parser.Restart();
    const int32_t status = parser.IterText(&cursor, start + text.size(), &found);
    // Scales the 64-bit fraction to below 1, so count and fraction fit into one number. The length
    // is what the cursor moved.
    return {status, double(found.count) + double(found.fraction) * 0x1p-64, cursor - start};
}

TEST_F(TimeText, ReadsOneFieldOfAnAbsoluteTime)
{
    DebugLines lines;
    // A number outside its range is pinned but still consumed: "25" for %H gives 23 and two
    // characters. A field stops at its own width, so "3661" for %j gives 366. Months by name count
    // from 0, so Dec is 11. After an error the cursor has not moved.
    const struct {
        const char* format;
        const char* text;
        Found found;
    } cases[] = {
        {"%H", "25", {0, 23, 2}},       {"%H", " 7:30", {0, 7, 2}},      {"%H", "123", {0, 12, 2}},
        {"%H", "x", {-130, 0, 0}},     {"%I", "0", {0, 1, 1}},          {"%I", "", {-131, 0, 0}},
        {"%M", "", {-132, 0, 0}},      {"%S", "61", {0, 59, 2}},        {"%S", "-1", {-133, 0, 0}},
        {"%d", "0", {0, 1, 1}},         {"%d", "", {-134, 0, 0}},       {"%m", "13", {0, 12, 2}},
        {"%m", "", {-135, 0, 0}},      {"%y", "2010", {0, 2010, 4}},    {"%y", "", {-136, 0, 0}},
        {"%Y", "20101", {0, 2010, 4}},  {"%Y", "9", {0, 1600, 1}},       {"%Y", "", {-137, 0, 0}},
        {"%j", "3661", {0, 366, 3}},    {"%j", "", {-138, 0, 0}},       {"%U", "", {-139, 0, 0}},
        {"%w", "76", {0, 6, 1}},        {"%w", "", {-140, 0, 0}},       {"%W", "", {-141, 0, 0}},
        {"%3u", ".25x", {0, 0.25, 3}},  {"%u", "5", {-142, 0, 0}},      {"%a", "Friday", {0, 5, 3}},
        {"%a", "x", {-143, 0, 0}},     {"%A", "friday", {0, 5, 6}},     {"%A", "fri", {-144, 0, 0}},
        {"%B", "", {-145, 0, 0}},      {"%b", "x", {-146, 0, 0}},      {"%b", "Dec", {0, 11, 3}},
        {"%p", "PM", {0, 1, 2}},        {"%p", "x", {-148, 0, 0}},      {"%z", "-01:30:00", {0, -5400, 9}},
        {"%Z", "CET rest", {0, 0, 8}}, {"%Z %Y", "CET 09", {0, 0, 3}}, {"%Z%Y", "CET09", {0, 0, 3}},
        {"%Z)", "CET", {-147, 0, 0}},  {"%Y", "yyyy-", {154, 0, 4}},   {"%A", "LWkNm", {154, 0, 5}},
        {"%D", "1", {-17, 0, 0}},      {"at %H", " at 5", {0, 0, 4}},  {"at%H", "AT5", {-16, 0, 0}},
        {" %H", "5", {0, 0, 0}},       {"ab", "a", {-16, 0, 0}},
    };
    // %Z runs up to whatever follows it in the format, or to the end of the text if nothing does.
    // In literals a space may match nothing and spaces before a word are skipped, but upper and
    // lower case differ: "at" does not match "AT".
    for (const auto& c : cases)
        EXPECT_EQ(Read(TimeFormatParser(JQSubString(c.format)), c.text), c.found) << c.format << " on " << c.text;
}

TEST_F(TimeText, ReadsDatesOnTopOfATime)
{
    const struct {
        const char* format;
        const char* text;
        const char* result;  // the time before was 2009-03-05 13:05:05.5
        int32_t length = -1;  // -1 stands for the whole text
    } cases[] = {
        {"%Y-%m-%d %H:%M:%S%6u", "2012-02-29 23:59:58.25 x", "2012-02-29 23:59:58.250", 22},
        {"%d %B %Y", "1 january 1999", "1999-01-01 13:05:05.500"},
        {"%b %d, %y", "Dec 31, 99", "1999-12-31 13:05:05.500"},
        {"%y", "37", "2037-03-05 13:05:05.500"},
        {"%y", "38", "1938-03-05 13:05:05.500"},
        {"%y", "2010", "2010-03-05 13:05:05.500"},
        {"%I:%M %p", "12:30 AM", "2009-03-05 00:30:05.500"},
        {"%I:%M %p", "12:30 pm", "2009-03-05 12:30:05.500"},
        {"%p %I", "PM 3", "2009-03-05 15:05:05.500"},
        {"%p", "AM", "2009-03-05 01:05:05.500"},
        {"%H %p", "13 ", "2009-03-05 13:05:05.500"},
        {"%j %Y", "60 2012", "2012-02-29 13:05:05.500"},
        {"%Y %j", "2011 365", "2011-12-31 13:05:05.500"},
        {"%d %d", "7 8", "2009-03-07 13:05:05.500"},
        {"%A", "Monday", "2009-03-05 13:05:05.500"},  // changes nothing
        {"%Y-%m-%d", "YYYY-MM-DD", "2009-03-05 13:05:05.500"},
        {"%Y/%m/%d", "2010/7", "error 1", 6},
        {"%H", "x", "error 1", 0},
        {"%Y", "3000", "3000-03-05 13:05:05.500"},
        {"%Y%#", "2010", "error 1"},
    };
    for (const auto& c : cases) {
        const ATime128 before = Since1970(kAfternoon, 0.5);
        ATime128 t = before;
        // Reading starts behind the "> " that is put before each text, so a parser that ignored
        // the offset would fail.
        int32_t offset = 2;
        const std::string text = std::string("> ") + c.text;
        const MgErr err = TextToAbsTime(JQSubString(c.format), JQSubString(text.c_str()), &offset, &t, 1);
        EXPECT_EQ(err ? "error 1" : Print("%Y-%m-%d %H:%M:%S%3u", t, 1, 5), c.result) << c.format << " on " << c.text;
        // The offset also moves on an error, to the place where reading stopped: "2010/7" fails
        // for lack of a day after 6 characters.
        EXPECT_EQ(offset - 2, c.length < 0 ? int32_t(strlen(c.text)) : c.length) << c.format << " on " << c.text;
        if (err) {
            // An error leaves the time as it was, even if some fields had been read.
            EXPECT_EQ(t, before);
        }
    }
}

TEST_F(TimeText, ReadsLocalTimesByTheRulesOfTheirOwnDate)
{
    const TimeZone zone(kBerlin);
    const std::pair<const char*, int64_t> cases[] = {
        {"2009-01-15 12:00", 1232017200}, {"2009-07-15 12:00", 1247652000}, {"2050-07-15 12:00", 2541492000}};
    // One start lies in winter, one in summer and one was never set. Noon must become 11:00 UTC in
    // January and 10:00 UTC in July from each of them, so the offset has to come from the date
    // that was read.
    for (const ATime128& before : {Since1970(kAfternoon), Since1970(1248562800), ATime128()})
        for (const auto& [text, seconds] : cases) {
            ATime128 t = before;
            int32_t offset = 0;
            ASSERT_EQ(TextToAbsTime(JQSubString("%Y-%m-%d %H:%M"), JQSubString(text), &offset, &t, 0), kNoErr);
            // The format has no %S, so the seconds of the start remain, for example 5 from
            // kAfternoon.
            EXPECT_EQ(t.GetSeconds() - k1970Time.GetSeconds(), seconds + before.GetSeconds() % 60) << text;
        }
}

TEST_F(TimeText, ReadsTheSystemsFormats)
{
    const TimeZone zone(kUTC);
    ATime128 t = Since1970(0);
    int32_t offset = 0;
    // Takes the time before the offset, the other way round from TextToAbsTime.
    ASSERT_EQ(TextToAbsTimeFromG(JQSubString("%c"), JQSubString("13:05:05 03/05/2009"), &t, &offset), kNoErr);
    EXPECT_EQ(t, Since1970(kAfternoon));
    EXPECT_EQ(offset, 19);
}

TEST_F(TimeText, ReadsRelativeTimes)
{
    // A minus in front applies to the whole span, so "-1:30" is -90. A minus further on applies to
    // its own field: "2:-30" is 120 - 30 = 90.
    const struct {
        const char* format;
        const char* text;
        double seconds;  // -99: an error
        int32_t length;
    } cases[] = {
        {"%M:%S", "1:30", 90, 4},
        {"%M:%S", " -1:30 x", -90, 6},
        {"%M:%S", "2:-30", 90, 5},
        {"%W %D %H:%M:%S%3u", "1 2 3:04:05.25", 604800 + 172800 + 11045.25, 14},
        {"%S%3u", "12345678901", 12345678901, 11},
        {"%S%3u", "5", 5, 1},  // the fraction may be missing
        {"%M:%S", "1", -99, 1},
        {"%H", "x", -99, 0},
        {"%S", "-Inf", -INFINITY, 4},
    };
    for (const auto& c : cases) {
        int32_t offset = 0;
        // The same -99 marks an error in the table, so the comparison below also shows that a
        // failed read writes nothing.
        double seconds = -99;
        EXPECT_EQ(TextToRelTime(JQSubString(c.format), JQSubString(c.text), &offset, &seconds),
                  c.seconds == -99 ? kArgErr : kNoErr) << c.text;
        EXPECT_EQ(seconds, c.seconds) << c.text;
        EXPECT_EQ(offset, c.length) << c.text;
    }
    int32_t offset = 0;
    double seconds = 0;
    EXPECT_EQ(TextToRelTime(JQSubString("%S"), JQSubString("nan"), &offset, &seconds), kNoErr);
    // NaN is not equal to itself, so this case cannot be a row of the table.
    EXPECT_TRUE(std::isnan(seconds));
}

TEST_F(TimeText, FindsTheFieldAtAPosition)
{
    TimeFormatParser parser(JQSubString("%H:%M%3u"));
    const JQSubString text("12:30.5");
    // One row for each character: start, end (exclusive) and piece of the format. The colon is a
    // piece as well, which makes %M number 2, but it is no field and gives -1. The point at
    // position 5 leads to the digits behind it.
    const int32_t fields[][3] = {{0, 2, 0}, {0, 2, 0}, {-1, -1, -1}, {3, 5, 2}, {3, 5, 2}, {6, 7, 3}, {6, 7, 3}};
    for (int32_t position = 0; position < text.length; ++position) {
        int32_t start, end, piece;
        EXPECT_TRUE(parser.GetFieldStartEnd(text, position, &start, &end, &piece));
        EXPECT_EQ(std::tuple(start, end, piece), std::tuple(fields[position][0], fields[position][1], fields[position][2]));
    }
    EXPECT_TRUE(parser.IsTextValid(text));
    EXPECT_FALSE(parser.IsTextValid(JQSubString("12x30.5")));
}

TEST_F(TimeText, SurvivesTheLackOfMemory)
{
    const TimeZone zone(kBerlin);
    DebugLines lines;
    const std::string filler(300, '%');  // too long for any buffer
    // "%<...>T" is a container that has to be expanded before printing. Each pair of the 300
    // percent signs prints as one, which gives the 150 in the expected text.
    const std::string conversion = "%<" + filler + "%A %c %z %3u" + filler + ">T";
    LStrHandle text = nullptr, expanded = nullptr;
    ForEachFailingAllocation([&] {
        // The manager already runs, from the fixture or from the round before. Stopping it first
        // puts the allocations of TimeMgrInit under test too.
        TimeMgrUninit();
        if (TimeMgrInit() || CToLHStr("old", &text))
            return false;
        FormatStringParser parser(JQSubString(conversion.c_str()));
        if (GetExpandedTimeFormat(&parser, JQSubString(), &expanded, 0))
            return false;
        ATime128 t = Since1970(kAfternoon);
        if (AbsTimeToText(JQSubString(expanded), &t, &text, 0, 0, 0)) {
            // Printing that runs out of memory must leave the text as a whole, not a part of the
            // new one.
            EXPECT_EQ(StdStringFromLStr(text), "old");
            return false;
        }
        int32_t offset = 0;
        return TextToAbsTime(JQSubString(expanded), JQSubString(text), &offset, &t, 0) == kNoErr;
    });
    EXPECT_EQ(StdStringFromLStr(text, 1),
              std::string(150, '%') + "Thursday 14:05:05 03/05/2009 01:00:00 .000" + std::string(150, '%'));
    DSDisposeHandle(expanded);
}
