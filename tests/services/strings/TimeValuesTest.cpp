/*
 * Checks which data can be written as time text or read from it, and whether a conversion works in
 * local time or in UTC. Seconds count from the start of 1904 in UTC. Tests that depend on a zone
 * create a TimeZone first and call TimeMgrInit after it, so that the conversions follow its rules;
 * the engineering flag of a FormatConversion then chooses UTC.
 */
#include "services/strings/TimeValues.h"
#include "support/DebugLines.h"
#include "support/Texts.h"
#include "text/numbers/NumericSupport.h"
#include "text/times/TimeRoutines.h"
#include "text/times/TimeZone.h"
#include "types/catalogue/BuiltInTDs.h"
#include <cmath>
#include <gtest/gtest.h>

TEST(TimeValues, AreFormattedByTheirTypeCode)
{
    TimeMgrInit();
    // This is 36524 days and 43200 seconds after the start of 1904, thus noon UTC on 2003-12-31. A
    // zone less than twelve hours from UTC has the same date at that time. The number is above
    // INT32_MAX but fits the uint32_t.
    ATime128 noon = ATime128::FromParts(3'155'716'800, 0);
    double seconds = 3'155'716'800, none = NAN;
    uint32_t whole = 3'155'716'800;
    const LText year("%Y-%m-%d");
    const struct {
        int32_t code;
        void* datum;
        const char* text;
    } cases[] = {{kTimeStampCode, &noon, "2003-12-31"}, {fD, &seconds, "2003-12-31"}, {uL, &whole, "2003-12-31"}, {fD | 0x10, &seconds, "2003-12-31"}, {fD, &none, "NaN"}};
    for (const auto& c : cases) {
        LText text("old");
        EXPECT_EQ(FormatDateTimeString(year.h, NumType(c.code), c.datum, 1, &text.h), kNoErr);
        EXPECT_EQ(text.Str(), c.text) << c.code;
    }
    // Created after the loop, so it counts only the three refusals that follow; each writes one
    // line and leaves the old text in place.
    DebugLines lines;
    LText text("old");
    EXPECT_EQ(FormatDateTimeString(year.h, NumType(0x30), &seconds, 1, &text.h), kArgErr);
    EXPECT_EQ(FormatDateTimeString(year.h, cD, &seconds, 1, &text.h), kArgErr);
    EXPECT_EQ(FormatDateTimeString(year.h, fD, nullptr, 1, &text.h), kArgErr);
    EXPECT_EQ(text.Str(), "old");
    EXPECT_EQ(lines.Take().size(), 3u);
}

TEST(TimeValues, RefuseOtherData)
{
    const DebugLines lines;
    double z[2] = {1, 2};
    LStrHandle handle = nullptr;
    LText text;
    int32_t offset = 0;
    const JQDataPtr complex(GetcD(), z), string(GetStringTD(), &handle), time(GetATime128TD(), nullptr);
    // A complex value is no time but is still written as a number, while a string is refused.
    EXPECT_EQ(RelTimeToText(JQSubString("%H"), complex, &text.h, 0), kNoErr);
    EXPECT_EQ(text.Str(), "1.000E+0 +2.000E+0 i");
    EXPECT_EQ(RelTimeToText(JQSubString("%H"), string, &text.h, 0), kArgErr);
    EXPECT_EQ(TextToAbsTime(JQSubString("%H"), JQSubString("12"), &offset, time, complex, 0), kArgErr);
    EXPECT_EQ(TextToAbsTime(JQSubString("%H"), JQSubString("12"), &offset, string, JQDataPtr(GetfD(), z), 0), kArgErr);
    EXPECT_EQ(TextToRelTime(JQSubString("%H"), JQSubString("12"), &offset, string), kArgErr);
    EXPECT_EQ(offset, 0);
}

// The clocks change in each of the two nights. Newfoundland is three and a half hours behind UTC.
TEST(TimeValues, AreInUTCWithTheFlagForIt)
{
    constexpr const char* kNewfoundland = "NST3:30NDT,M3.2.0,M11.1.0";
    // The Z is a literal part of the format and appears in local times too. At 05:30 UTC
    // Newfoundland goes from 02:00 to 03:00; in autumn 03:45 and 04:45 UTC are both 01:15 there. A
    // local text can therefore stand for two times, and only the UTC text is read back.
    const struct {
        const char* zone;
        int64_t seconds;
        const char *utc, *local;
    } cases[] = {
        {kBerlin, 3'857'590'799, "2026-03-29T00:59:59Z", "2026-03-29T01:59:59Z"},
        {kBerlin, 3'857'590'800, "2026-03-29T01:00:00Z", "2026-03-29T03:00:00Z"},
        {kBerlin, 3'857'594'400, "2026-03-29T02:00:00Z", "2026-03-29T04:00:00Z"},
        {kBerlin, 3'875'733'000, "2026-10-25T00:30:00Z", "2026-10-25T02:30:00Z"},
        {kBerlin, 3'875'736'600, "2026-10-25T01:30:00Z", "2026-10-25T02:30:00Z"},
        {kNewfoundland, 3'855'792'599, "2026-03-08T05:29:59Z", "2026-03-08T01:59:59Z"},
        {kNewfoundland, 3'855'792'600, "2026-03-08T05:30:00Z", "2026-03-08T03:00:00Z"},
        {kNewfoundland, 3'876'349'500, "2026-11-01T03:45:00Z", "2026-11-01T01:15:00Z"},
        {kNewfoundland, 3'876'353'100, "2026-11-01T04:45:00Z", "2026-11-01T01:15:00Z"},
    };
    FormatConversion how;
    how.code = 'T';
    how.timeFormat = "<%Y-%m-%dT%H:%M:%SZ>";
    for (const auto& c : cases) {
        const TimeZone zone(c.zone);
        TimeMgrInit();
        ATime128 time = ATime128::FromParts(c.seconds, 0), read;
        LText text;
        how.engineering = false;
        EXPECT_EQ(TimeToText(how, JQDataPtr(GetATime128TD(), &time), &text.h), kNoErr);
        EXPECT_EQ(text.Str(), c.local);
        how.engineering = true;
        EXPECT_EQ(TimeToText(how, JQDataPtr(GetATime128TD(), &time), &text.h), kNoErr);
        EXPECT_EQ(text.Str(), c.utc);
        int32_t offset = 0;
        EXPECT_EQ(TextToTime(how, JQSubString(c.utc), &offset, JQDataPtr(GetATime128TD(), &read)), kNoErr);
        EXPECT_EQ(read.GetSeconds(), c.seconds) << c.utc;
    }
}

// At any time of day, one of the two zones has another date than UTC.
TEST(TimeValues, HaveTheDateOfUTCWithTheFlagForIt)
{
    constexpr int64_t kDay = 86400;
    FormatConversion how;
    how.code = 'T';
    how.engineering = true;
    // In these rules a positive number means behind UTC: "FAR12" is twelve hours behind, "FAR-12"
    // twelve hours ahead.
    for (const char* rules : {"FAR12", "FAR-12"}) {
        const TimeZone zone(rules);
        TimeMgrInit();
        ATime128 before, read, after;
        int32_t offset = 0;
        how.timeFormat = "<%H:%M>";
        // The date is filled in between two readings of the clock, so the checks hold even if
        // midnight passes meanwhile.
        GetCurrentATime128(&before);
        EXPECT_EQ(TextToTime(how, JQSubString("00:30"), &offset, JQDataPtr(GetATime128TD(), &read)), kNoErr);
        GetCurrentATime128(&after);
        EXPECT_EQ(read.GetSeconds() % kDay, 1800);
        EXPECT_GE(read.GetSeconds() / kDay, before.GetSeconds() / kDay);
        EXPECT_LE(read.GetSeconds() / kDay, after.GetSeconds() / kDay);
        offset = 0;
        how.timeFormat = "<%d.%m.>";
        EXPECT_EQ(TextToTime(how, JQSubString("17.03."), &offset, JQDataPtr(GetATime128TD(), &read)), kNoErr);
        // A date without a time of day means midnight UTC, whatever year is filled in.
        EXPECT_EQ(read.GetSeconds() % kDay, 0);
    }
}
