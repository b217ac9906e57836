/*
 * Checks conversions between 128-bit times and calendar fields, in UTC and in local time. Seconds
 * count from the start of 1904, and k1970Time shifts the cases that are written from 1970. Many
 * tests convert there and back, and compare the fields as text from Iso and the times exactly.
 * Local tests create a TimeZone first, because their results depend on it.
 */
#include "text/times/TimeManager.h"
#include "text/times/TimeZone.h"
#include <gtest/gtest.h>

// Turns the offsets of struct tm back, so the texts show full years and months from 1. The day of
// the week and of the year still count from 0, with Sunday as 0.
static std::string Iso(const struct tm& f)
{
    char text[80];
    snprintf(text, sizeof text, "%d-%02d-%02d %02d:%02d:%02d %d/%d%s", f.tm_year + 1900, f.tm_mon + 1, f.tm_mday,
             f.tm_hour, f.tm_min, f.tm_sec, f.tm_wday, f.tm_yday, f.tm_isdst > 0 ? " DST" : "");
    return text;
}

// Takes the full year and months from 1. The -1 leaves it to the conversion to find out about
// daylight saving time.
static struct tm Fields(int year, int month, int day, int hour = 0, int minute = 0, int second = 0)
{
    struct tm fields = {};
    fields.tm_year = year - 1900;
    fields.tm_mon = month - 1;
    fields.tm_mday = day;
    fields.tm_hour = hour;
    fields.tm_min = minute;
    fields.tm_sec = second;
    fields.tm_isdst = -1;
    return fields;
}

TEST(UTCCalendar, KnowsAllYearsFrom1To65535)
{
    // The last two cases are the first second of year 1 and the last of 65535. 2100 is no leap
    // year, so its March 1 is day 59, as February 29 is in 2000.
    const struct {
        int64_t seconds;
        const char* date;  // also says the day of the week and of the year
    } cases[] = {
        {0, "1904-01-01 00:00:00 5/0"},
        {-1, "1903-12-31 23:59:59 4/364"},
        {k1970Time.GetSeconds() + 951868799, "2000-02-29 23:59:59 2/59"},
        {k1970Time.GetSeconds() + 4107542400, "2100-03-01 00:00:00 1/59"},
        {kMinParsedTime.GetSeconds(), "1600-01-01 00:00:00 6/0"},
        {kMaxParsedTime.GetSeconds(), "3001-01-01 00:00:00 4/0"},
        {-60052752000, "1-01-01 00:00:00 1/0"},
        {2008031990399, "65535-12-31 23:59:59 2/364"},
    };
    for (const auto& c : cases) {
        struct tm fields;
        uint64_t fraction = 0;
        // The fraction of 7 uses only the lowest bits, so any loss of precision on the way would
        // show.
        ASSERT_EQ(ATime128ToUTCTm(ATime128::FromParts(c.seconds, 7), &fields, &fraction), 0) << c.date;
        EXPECT_EQ(Iso(fields), c.date);
        EXPECT_EQ(fraction, 7u);
        ATime128 t;
        ASSERT_EQ(UTCTmToATime128(&fields, &fraction, &t), 0) << c.date;
        EXPECT_EQ(t, ATime128::FromParts(c.seconds, 7)) << c.date;
    }
    struct tm untouched = Fields(1, 2, 3), fields = untouched;
    for (const int64_t outside : {-60052752001, 2008031990400, INT64_MIN, INT64_MAX})
        EXPECT_EQ(ATime128ToUTCTm(ATime128::FromParts(outside, 0), &fields, nullptr), 1) << outside;
    EXPECT_EQ(Iso(fields), Iso(untouched));
}

TEST(UTCCalendar, CarriesHoursAndRefusesDatesWithoutAMonth)
{
    ATime128 t;
    // 24 hours lead to midnight of January 1, 60 minutes to 01:00:00, and -1 second to 00:59:59.
    struct tm fields = Fields(2009, 12, 31, 24, 60, -1);
    ASSERT_EQ(UTCTmToATime128(&fields, nullptr, &t), 0);
    EXPECT_EQ(t, k1970Time + ATime128(1262307599));  // 2010-01-01 00:59:59
    // 65536 + 2009 would pass as 2009 if the year were cut to 16 bits before the check. A refused
    // date sets the time to zero.
    for (const struct tm& bad : {Fields(2009, 0, 1), Fields(2009, 13, 1), Fields(2009, 1, 0), Fields(0, 1, 1),
                                 Fields(2009, 1, -1), Fields(65536 + 2009, 1, 1)}) {
        EXPECT_EQ(UTCTmToATime128(&bad, nullptr, &t), 1) << Iso(bad);
        EXPECT_EQ(t, ATime128());
    }
    // 1900 had no February 29; the day counts as March 1.
    EXPECT_EQ(DateToJulianDay(29, 2, 1900), DateToJulianDay(1, 3, 1900));
    EXPECT_EQ(DateToJulianDay(1, 1, 1904), 2416481u);
}

struct LocalCase {
    const char* zone;
    int64_t since1970;
    const char* date;
};

// The C library is only asked about years from 1970 to 2037. Other years use the rules of such a year with the same calendar.
TEST(LocalCalendar, FollowsTheRulesOfTheZoneFrom1960On)
{
    const LocalCase cases[] = {
        {kBerlin, 1248562800, "2009-07-26 01:00:00 0/206 DST"},
        {kBerlin, 0, "1970-01-01 01:00:00 4/0"},
        {kNewYork, 0, "1969-12-31 19:00:00 3/364"},
        {kNewYork, 2145916800, "2037-12-31 19:00:00 4/364"},
        {kBerlin, 2540246400, "2050-07-01 02:00:00 5/181 DST"},
        {kBerlin, 2556144000, "2051-01-01 01:00:00 0/0"},
        {kNewYork, 4107542400, "2100-02-28 19:00:00 0/58"},
        {kBerlin, -1, "1970-01-01 00:59:59 4/0"},
        {kNewYork, -86400, "1969-12-30 19:00:00 2/363"},
        {kNewYork, -315359999, "1960-01-03 19:00:01 0/2"},
    };
    for (const LocalCase& c : cases) {
        const TimeZone zone(c.zone);
        // The fraction counts in units of 2 to the power -64, so this adds half a second, also
        // before 1970.
        const ATime128 t = ATime128::FromParts(k1970Time.GetSeconds() + c.since1970, 1ull << 63);
        struct tm fields;
        uint64_t fraction;
        ASSERT_EQ(ATime128ToTm(t, &fields, &fraction, 0), 0) << c.date;
        EXPECT_EQ(Iso(fields), c.date);
        ATime128 back;
        ASSERT_EQ(TmToATime128(&fields, &fraction, &back, 0), 0) << c.date;
        EXPECT_EQ(back, t) << c.date << ' ' << double(back - t);
    }
}

TEST(LocalCalendar, FailsBefore1960)
{
    const TimeZone zone(kBerlin);
    struct tm fields = Fields(1959, 12, 31);
    ATime128 t(5);
    EXPECT_EQ(TmToATime128(&fields, nullptr, &t, 0), 1);
    EXPECT_EQ(t, ATime128());
    // 315360000 seconds are 3650 days, so this is one second before 1960-01-04 00:00:00 UTC. The
    // earliest case of the test above is one second after it.
    EXPECT_EQ(ATime128ToTm(k1970Time - ATime128(315360001), &fields, nullptr, 0), 1);
    DateRec date;
    // 0 is the start of 1904, too early for local time; the year 0 tells of the failure.
    SecsToDate(0, &date);
    EXPECT_EQ(date.year, 0);
}

TEST(LocalCalendar, NormalisesFieldsInEveryYear)
{
    const TimeZone zone(kBerlin);
    // Days and times carry over: 25:59:60 on July 1 is 02:00:00 on July 2. Months out of range are
    // refused below.
    const struct {
        struct tm given;
        const char* date;
    } cases[] = {
        {Fields(2009, 2, 30, 12), "2009-03-02 12:00:00 1/60"},
        {Fields(2050, 2, 30, 12), "2050-03-02 12:00:00 3/60"},
        {Fields(2050, 6, 30, 24), "2050-07-01 00:00:00 5/181 DST"},  // hours also carry over midnight in these years
        {Fields(2050, 7, 1, 25, 59, 60), "2050-07-02 02:00:00 6/182 DST"},
    };
    for (const auto& c : cases) {
        ATime128 t;
        struct tm fields;
        ASSERT_EQ(TmToATime128(&c.given, nullptr, &t, 0), 0) << c.date;
        ASSERT_EQ(ATime128ToTm(t, &fields, nullptr, 0), 0) << c.date;
        EXPECT_EQ(Iso(fields), c.date);
    }
    ATime128 t;
    for (const struct tm& bad : {Fields(2009, 0, 1), Fields(2050, 13, 1), Fields(2009, 1, -1)})
        EXPECT_EQ(TmToATime128(&bad, nullptr, &t, 0), 1) << Iso(bad);
}

TEST(ProxyYear, StartsOnTheSameDayAndHasTheSameLeapDays)
{
    for (int year = 1960; year < 2400; ++year) {
        struct tm fields = Fields(year, 1, 1);
        ATime128 t;
        ASSERT_EQ(UTCTmToATime128(&fields, nullptr, &t), 0);
        ASSERT_EQ(ATime128ToUTCTm(t, &fields, nullptr), 0);
        int32_t offset;
        struct tm proxy = fields;
        MapToProxyYear(&proxy, &offset);
        // Adding the offset leads back to the real year. The proxy has to be one of the 28 years
        // from 1991 to 2018.
        EXPECT_EQ(offset + proxy.tm_year, fields.tm_year);
        ASSERT_TRUE(proxy.tm_year >= 91 && proxy.tm_year <= 118) << year;
        for (const int following : {0, 1}) {
            // From one March 1 to the next there are 365 or 366 days. If the weekdays agree in
            // both years, the following year also has the same length of February.
            const auto firstOfMarch = [&](int y) { return DateToJulianDay(1, 3, uint16_t(y + 1900 + following)) % 7; };
            EXPECT_EQ(firstOfMarch(proxy.tm_year), firstOfMarch(fields.tm_year)) << year;
        }
    }
    struct tm fields = Fields(2050, 1, 1);
    MapToProxyYear(&fields, nullptr);
    EXPECT_EQ(fields.tm_year, 94);
    fields = Fields(2100, 1, 1);
    MapToProxyYear(&fields, nullptr);
    EXPECT_EQ(fields.tm_year, 110);
}

TEST(DateRecords, CountFromOneAndHoldTheFullYear)
{
    const TimeZone zone(kBerlin);
    const ATime128 t = k1970Time + ATime128(1248562799, 0.25);  // 2009-07-25 22:59:59 UTC
    JQDateRec date;
    ASSERT_EQ(ATime128ToJQDateRec(t, 0, &date), 0);
    // Second, minute, hour, day, month, year, weekday, day of the year and daylight saving time.
    // Sunday is 1 and July 26 is day 207, each one more than in struct tm.
    const DateRec expected = {59, 59, 0, 26, 7, 2009, 1, 207, 1};
    EXPECT_EQ(memcmp(&date.date, &expected, sizeof expected), 0);
    EXPECT_EQ(date.fraction, 0.25);

    ATime128 back;
    date.fraction = 3.25;  // only the fraction counts
    ASSERT_EQ(JQDateRecToATime128(&date, 0, &back), 0);
    EXPECT_EQ(back, t);
    EXPECT_EQ(DateToSecs(&expected), t.GetSeconds32());
    DateRec fromSeconds;
    SecsToDate(t.GetSeconds32(), &fromSeconds);
    EXPECT_EQ(memcmp(&fromSeconds, &expected, sizeof expected), 0);
    const DateRec none = {0, 0, 0, 1, 13, 2009, 1, 1, 0};
    EXPECT_EQ(DateToSecs(&none), 0u);
    const DateRec least = {INT32_MIN, INT32_MIN, INT32_MIN, INT32_MIN, INT32_MIN, INT32_MIN, INT32_MIN, INT32_MIN, INT32_MIN};
    // Month 1 gets past a check of the month, so the other fields must be refused on their own.
    for (const int32_t month : {INT32_MIN, 1}) {
        date.date = least;
        date.date.month = month;
        for (const int32_t utc : {0, 1})
            EXPECT_NE(JQDateRecToATime128(&date, utc, &back), 0);
    }
}

TEST(DateRecords, ShowAlmostWholeSecondsAsWhole)
{
    // 0xFFFFDC00 is 0x2400 units, about 5e-16 seconds, short of a whole second and is rounded up
    // to it. One unit less stays in second 0, with a fraction that is almost 1.
    for (const auto& [fractionLow, second, fraction] : {std::tuple(0xFFFFDC00u, 1, 0.0), {0xFFFFDBFFu, 0, 1.0}}) {
        struct tm fields;
        double shown;
        ASSERT_EQ(ATime128ToTmAndFraction(ATime128(0, 0, ~0u, fractionLow), &fields, &shown, 1), 0);
        EXPECT_EQ(fields.tm_sec, second);
        EXPECT_NEAR(shown, fraction, 1e-15);
    }
}
