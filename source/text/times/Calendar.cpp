// Time stamps as dates and back, in UTC and in local time.
#include "core/DebugStream.h"
#include "text/LocaleInfo.h"
#include "text/times/TimeManager.h"
#include <algorithm>

// The calendar in UTC

static constexpr int32_t kSecondsPerDay = 86400;

// Gives the Julian day number of a Gregorian date; 1 January 1904 is 2416481. The arguments aren't
// checked here.
static constexpr uint32_t JulianDay(uint32_t day, uint32_t month, uint32_t year)
{
    // Years are counted from March, so that the leap day is the last day of a year.
    const uint32_t y = month < 3 ? year + 4799 : year + 4800;
    // March is month 0 and February month 11, both counted in the year that began in March.
    const uint32_t m = month < 3 ? month + 9 : month - 3;
    // 400 years have 146097 days, 4 years 1461, and five months from March on 153. For 1 January
    // 1904, y is 6703 and m is 10, so the terms are 2447124 + 1095 + 306 + 1 - 32045.
    return y / 100 * 146097 / 4 + y % 100 * 1461 / 4 + (153 * m + 2) / 5 + day - 32045;
}

static constexpr uint32_t kEpochDay = JulianDay(1, 1, 1904);
// Negative, because it counts from 1904. The cast comes before the subtraction, which would wrap
// around in 32 unsigned bits.
static constexpr int64_t kFirstSecond = (int64_t(JulianDay(1, 1, 1)) - kEpochDay) * kSecondsPerDay;
// The extra day makes this the first second behind the calendar, so times must be below it.
static constexpr int64_t kEndOfCalendar = (int64_t(JulianDay(31, 12, 65535)) + 1 - kEpochDay) * kSecondsPerDay;

uint32_t DateToJulianDay(uint16_t day, uint16_t month, uint16_t year)
{
    // The day isn't compared with the length of the month; a surplus runs on into the next one. 31
    // February 2023 gives the number of 3 March.
    return day && month && month <= 12 && year ? JulianDay(day, month, year) : 0;
}

static bool IsLeapYear(uint32_t year) { return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0); }

// Returns 0 for a date that doesn't exist.
static uint32_t JulianDayOf(const struct tm* fields)
{
    const int64_t year = int64_t(fields->tm_year) + 1900;
    // The casts turn negative values into large ones, so one comparison rejects both ends. The
    // year is held in 64 bits because adding 1900 could overflow an int.
    const bool fits = uint32_t(fields->tm_mday) <= UINT16_MAX && uint32_t(fields->tm_mon) < 12 &&
                      year == uint16_t(year);
    return fits ? DateToJulianDay(uint16_t(fields->tm_mday), uint16_t(fields->tm_mon + 1), uint16_t(year)) : 0;
}

// The inverse of JulianDay. It also derives the weekday and the day of the year.
static void DayToTm(uint32_t julianDay, struct tm* fields)
{
    static constexpr int16_t cumulativeDays[24] = {
        0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334,
        0, 31, 60, 91, 121, 152, 182, 213, 244, 274, 305, 335,
    };
    // For day 2416481, a is 9794103, which holds 67 centuries. b is 5607, which holds 3 years, and
    // e is 1532. That makes marchMonth 10 and the day 1: January, so the year 6703 - 4800 goes up
    // by one to 1904.
    const uint32_t a = 4 * julianDay + 128179;
    const uint32_t b = a % 146097 | 3;
    const uint32_t e = b % 1461 / 4 * 5 + 2;
    const uint32_t marchMonth = e / 153;
    const uint32_t year = a / 146097 * 100 + b / 1461 - 4800 + (marchMonth > 9);
    fields->tm_mday = int(e % 153 / 5 + 1);
    fields->tm_mon = int((marchMonth + 2) % 12);
    fields->tm_year = int(year) - 1900;
    // 0 is Sunday. 2416482 % 7 is 5, so 1 January 1904 was a Friday.
    fields->tm_wday = int((julianDay + 1) % 7);
    // The second row of the table is for leap years: 1 March 2024 takes entry 14 and gives 60 + 1
    // - 1 = 60.
    fields->tm_yday = cumulativeDays[fields->tm_mon + (IsLeapYear(year) ? 12 : 0)] + fields->tm_mday - 1;
}

int32_t ATime128ToUTCTm(const ATime128& t, struct tm* fields, OrNull<uint64_t*> fraction)
{
    const int64_t seconds = t.GetSeconds();
    // Must come before the unsigned arithmetic below. It also keeps the year within the 16 bits
    // that the way back accepts.
    if (seconds < kFirstSecond || seconds >= kEndOfCalendar)
        return 1;
    // Counting from the first day of the calendar avoids negative numbers, whose division would
    // round the wrong way for times before 1904.
    const uint64_t sinceFirst = uint64_t(seconds - kFirstSecond);
    const uint32_t day = uint32_t(sinceFirst / kSecondsPerDay);
    const uint32_t second = uint32_t(sinceFirst - uint64_t(day) * kSecondsPerDay);
    *fields = {};
    DayToTm(day + JulianDay(1, 1, 1), fields);
    fields->tm_hour = int(second / 3600);
    fields->tm_min = int(second / 60 % 60);
    fields->tm_sec = int(second % 60);
    if (fraction)
        *fraction = t.GetFraction();
    return 0;
}

int32_t UTCTmToATime128(const struct tm* fields, OrNull<const uint64_t*> fraction, ATime128* t)
{
    *t = ATime128();
    // *t has been reset by now, so a failure leaves the default time in it.
    const uint32_t day = JulianDayOf(fields);
    if (!day)
        return 1;
    // The time of day isn't checked but carried over: hour 25 is 1 o'clock on the next day, and
    // hour -1 is 23 o'clock on the day before. The arithmetic has 64 bits, so large fields don't
    // overflow.
    const int64_t hours = (int64_t(day) - kEpochDay) * 24 + fields->tm_hour;
    *t = ATime128::FromParts((hours * 60 + fields->tm_min) * 60 + fields->tm_sec, fraction ? *fraction : 0);
    return 0;
}

// Local time. The C library knows the rules for 1970 to 2037. Other years use the rules of a year with the same calendar.

void MapToProxyYear(struct tm* fieldsInOut, OrNull<int32_t*> yearOffset)
{
    static constexpr int16_t proxyYears[7][4] = {
        {2006, 2017, 1995, 2012}, {2018, 2001, 2007, 1996}, {2002, 2013, 1991, 2008}, {2014, 1997, 2003, 1992},
        {1998, 2009, 2015, 2004}, {2010, 1993, 1999, 2016}, {1994, 2005, 2011, 2000},
    };
    const uint32_t year = uint32_t(fieldsInOut->tm_year + 1900);
    const uint32_t firstWeekday = (JulianDay(1, 1, year) + 1) % 7;
    // The years after and before a leap year have kinds of their own. When local time falls into
    // the previous year, the proxy's previous year is then a leap year too if the real one is, and
    // the day of the year is right.
    const int kind = IsLeapYear(year) ? 3 : IsLeapYear(year - 1) ? 1 : IsLeapYear(year + 1) ? 2 : 0;
    // 2050 begins on a Saturday and has no leap year next to it, so row 6 and column 0 give 1994,
    // with an offset of 56. All years in the table lie between 1991 and 2018, which the C library
    // can handle.
    const int proxy = proxyYears[firstWeekday][kind];
    if (yearOffset)
        *yearOffset = int32_t(year) - proxy;
    fieldsInOut->tm_year = proxy - 1900;
}

static void KnownTimeToLocalTm(const ATime128& t, struct tm* fields)
{
    const time_t seconds = StdToT(t.GetSeconds32());
    localtime_r(&seconds, fields);
}

static int32_t EarlyTimeToLocalTm(const ATime128& t, struct tm* fields)
{
    int32_t offset;
    if (const MgErr err = GetLocaleInstance().GetGMTDelta(0, &offset, nullptr))
        return err;
    // The offset is UTC minus local time, so it is subtracted here and added in
    // EarlyLocalTmToTime. With 3600, 12:00 UTC is 11:00 local time.
    return ATime128ToUTCTm(t - ATime128(offset), fields, nullptr);
}

static int32_t ProxiedTimeToLocalTm(const ATime128& t, struct tm* fields)
{
    struct tm proxy;
    int32_t yearOffset;
    if (ATime128ToUTCTm(t, &proxy, nullptr))
        return 1;
    MapToProxyYear(&proxy, &yearOffset);
    ATime128 proxyTime;
    if (UTCTmToATime128(&proxy, nullptr, &proxyTime))
        return 1;
    KnownTimeToLocalTm(proxyTime, fields);
    // The offset is added to the local year, which may differ from the UTC year. One hour west,
    // 00:30 UTC on 1 January 2050 is 31 December 1993 by proxy, and 2049 after this line.
    fields->tm_year += yearOffset;
    return 0;
}

int32_t ATime128ToTm(const ATime128& t, struct tm* fields, OrNull<uint64_t*> fraction, bool utc)
{
    // 3650 days before 1970, which is 4 January 1960. Earlier times use the offset from the
    // locale; times from here up to 1970 and those after k2037Time use a proxy year.
    static constexpr ATime128 firstProxied = ATime128::FromParts(k1970Time.GetSeconds() - 315'360'000, 0);
    int32_t err = 0;
    if (utc)
        err = ATime128ToUTCTm(t, fields, nullptr);
    else if (t >= k1970Time && t <= k2037Time)
        KnownTimeToLocalTm(t, fields);
    else if (t < firstProxied)
        err = EarlyTimeToLocalTm(t, fields);
    else
        err = ProxiedTimeToLocalTm(t, fields);
    // The paths above work with whole seconds, so the fraction is taken from t itself.
    if (!err && fraction)
        *fraction = t.GetFraction();
    return err;
}

int32_t ATime128ToTmAndFraction(const ATime128& t, struct tm* fields, OrNull<double*> fraction, bool utc)
{
    // A double has 15 digits, so a later fraction would be shown as 1. It is rounded up to the next second.
    static constexpr uint64_t lastFraction = 0xFFFF'FFFF'FFFF'DBFF;
    // Rounding happens before the conversion, so that it can carry through all fields: just before
    // midnight, 23:59:59 becomes 00:00:00 of the next day.
    const ATime128 shown = t.GetFraction() > lastFraction ? ATime128::FromParts(t.GetSeconds() + 1, 0) : t;
    const int32_t err = ATime128ToTm(shown, fields, nullptr, utc);
    if (!err && fraction)
        *fraction = ATime128FractionAsDouble(shown);
    return err;
}

// Converts local time to a time stamp. Also normalises the fields.
static int32_t KnownLocalTmToTime(struct tm* fields, const char* failure, ATime128* t)
{
    // mktime() returns -1 for errors, but also for the second before 1970. Only success sets the day of the week.
    fields->tm_wday = -1;
    // mktime() changes the fields, so the callers pass copies. It also reads tm_isdst, where a
    // negative value lets the library find out whether daylight saving time applies.
    const time_t seconds = mktime(fields);
    if (fields->tm_wday < 0) {
        DBG_REPORT(kDWarnInternal, failure);
        return 1;
    }
    *t = ATime128::FromParts(seconds, 0) + k1970Time;
    return 0;
}

static int32_t EarlyLocalTmToTime(const struct tm* fields, ATime128* t)
{
    int32_t offset;
    // If the offset can't be had, *t already holds a time that hasn't been shifted. TmToATime128
    // resets it after any failure.
    if (UTCTmToATime128(fields, nullptr, t) || GetLocaleInstance().GetGMTDelta(0, &offset, nullptr))
        return 1;
    *t += ATime128(offset);
    return 0;
}

static int32_t ProxiedLocalTmToTime(const struct tm* fields, ATime128* t)
{
    const uint32_t day = JulianDayOf(fields);
    if (!day)
        return 1;
    struct tm proxy = *fields;
    MapToProxyYear(&proxy, nullptr);
    // The proxy's time is later moved by the days between both dates. From 1 July 1994 to 1 July
    // 2050 these are 20454, which is exactly 2922 weeks, since both years have the same weekdays.
    const int64_t days = int64_t(day) - JulianDayOf(&proxy);
    if (KnownLocalTmToTime(&proxy, "copy should be mapped to in range time", t))
        return 1;
    *t += ATime128::FromParts(days * kSecondsPerDay, 0);
    return 0;
}

static int32_t LocalTmToTime(const struct tm* fields, ATime128* t)
{
    if (uint32_t(fields->tm_mon) > 11 || fields->tm_mday < 0)
        return 1;
    // Years count from 1900: those before 1960 use the locale's offset, 1960 to 1969 and those
    // after 2037 a proxy year, and the rest go to mktime() directly.
    if (fields->tm_year < 60)
        return EarlyLocalTmToTime(fields, t);
    if (fields->tm_year < 70 || fields->tm_year > 137)
        return ProxiedLocalTmToTime(fields, t);
    struct tm copy = *fields;
    return KnownLocalTmToTime(&copy, "Logic error. timeFields should be out of range", t);
}

int32_t TmToATime128(const struct tm* fields, OrNull<const uint64_t*> fraction, ATime128* t, bool utc)
{
    if (utc)
        return UTCTmToATime128(fields, fraction, t);
    if (LocalTmToTime(fields, t)) {
        *t = ATime128();
        return 1;
    }
    // Set last, because the local conversions store whole seconds and would overwrite it.
    t->SetFraction(fraction ? *fraction : 0);
    return 0;
}

int32_t TmToATime128Float(const struct tm* fields, OrNull<const double*> fraction, ATime128* t, bool utc)
{
    // The detour through ATime128 turns the double into the 64-bit fraction.
    const uint64_t bits = fraction ? ATime128(*fraction).GetFraction() : 0;
    return TmToATime128(fields, &bits, t, utc);
}

// Date records

static DateRec TmToDateRec(const struct tm& fields)
{
    // Months, weekdays and days of the year count from 0 in a tm and from 1 in a DateRec. 1
    // January 1904, a Friday, changes from month 0, year 4, weekday 5 to month 1, year 1904,
    // weekday 6.
    return {fields.tm_sec,         fields.tm_min,      fields.tm_hour,     fields.tm_mday, fields.tm_mon + 1,
            fields.tm_year + 1900, fields.tm_wday + 1, fields.tm_yday + 1, fields.tm_isdst};
}

// Subtracts without overflow, since a caller's fields can have any value.
static int Less(int32_t field, int32_t first) { return int(std::max<int64_t>(int64_t(field) - first, INT32_MIN)); }

static struct tm DateRecToTm(const DateRec& date)
{
    // Also clears further members that the platform's tm may have.
    struct tm fields = {};
    fields.tm_sec = date.second;
    fields.tm_min = date.minute;
    fields.tm_hour = date.hour;
    fields.tm_mday = date.day;
    fields.tm_mon = Less(date.month, 1);
    fields.tm_year = Less(date.year, 1900);
    fields.tm_wday = Less(date.dayOfWeek, 1);
    fields.tm_yday = Less(date.dayOfYear, 1);
    fields.tm_isdst = date.isDST;
    return fields;
}

int32_t ATime128ToJQDateRec(const ATime128& t, Bool32 utc, JQDateRec* date)
{
    struct tm fields;
    // After a failure nothing has been stored in *date, not even the fraction.
    if (ATime128ToTmAndFraction(t, &fields, &date->fraction, utc))
        return 1;
    date->date = TmToDateRec(fields);
    return 0;
}

int32_t JQDateRecToATime128(const JQDateRec* date, Bool32 utc, ATime128* t)
{
    const struct tm fields = DateRecToTm(date->date);
    return TmToATime128Float(&fields, &date->fraction, t, utc);
}

void SecsToDate(uint32_t seconds, DateRec* date)
{
    struct tm fields;
    const bool known = !ATime128ToTm(ATime128(0, seconds, 0, 0), &fields, nullptr, 0);
    *date = known ? TmToDateRec(fields) : DateRec{};
}

uint32_t DateToSecs(const DateRec* date)
{
    ATime128 t;
    const struct tm fields = DateRecToTm(*date);
    // 0 stands for a failure as well as for the very first second of 1904 in UTC.
    return TmToATime128(&fields, nullptr, &t, 0) ? 0 : t.GetSeconds32();
}
