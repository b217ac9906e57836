// Absolute time: the time stamp of the whole engine, its clocks, the calendar and the fixed text forms.
#pragma once
#include "core/Types.h"
#include <compare>
#include <ctime>

class JQSubString;

// Seconds since 1904-01-01 00:00:00 UTC as a signed fixed-point number with 64 bits on either side of the
// point, most significant word first. The fraction is never negative: 0.25 s before the epoch is -1 and 0.75.
// Files, peers and compiled programs hold it as it lies here.
class ATime128 {
public:
    constexpr ATime128() = default;
    constexpr ATime128(uint32_t secondsHigh, uint32_t secondsLow, uint32_t fractionHigh, uint32_t fractionLow)
        : m_secondsHigh(int32_t(secondsHigh)), m_secondsLow(secondsLow), m_fractionHigh(fractionHigh),
          m_fractionLow(fractionLow)
    {
    }
    constexpr explicit ATime128(int32_t seconds) : ATime128(FromParts(seconds, 0)) {}
    // Infinities, numbers that are none and all beyond the range give the largest or the smallest time.
    explicit ATime128(double seconds);
    ATime128(double seconds, double fraction);  // the sum of the two
    static constexpr ATime128 FromParts(int64_t seconds, uint64_t fraction)
    {
        return ATime128(uint32_t(uint64_t(seconds) >> 32), uint32_t(seconds), uint32_t(fraction >> 32),
                        uint32_t(fraction));
    }

    explicit operator double() const;
    constexpr int64_t GetSeconds() const
    {
        return int64_t(uint64_t(uint32_t(m_secondsHigh)) << 32 | m_secondsLow);
    }
    constexpr uint64_t GetFraction() const { return uint64_t(m_fractionHigh) << 32 | m_fractionLow; }
    constexpr uint32_t GetSeconds32() const { return m_secondsLow; }  // the seconds count of older interfaces
    constexpr void SetFraction(uint64_t fraction) { *this = FromParts(GetSeconds(), fraction); }
    void Get(int32_t* secondsHigh, uint32_t* secondsLow, uint32_t* fractionHigh, uint32_t* fractionLow) const;

    ATime128& operator+=(const ATime128& other);  // wraps
    ATime128& operator-=(const ATime128& other);
    friend ATime128 operator+(ATime128 a, const ATime128& b) { return a += b; }
    friend ATime128 operator-(ATime128 a, const ATime128& b) { return a -= b; }
    friend constexpr auto operator<=>(const ATime128&, const ATime128&) = default;

private:
    int32_t m_secondsHigh = 0;  // the order of the words is also the order of times
    uint32_t m_secondsLow = 0;
    uint32_t m_fractionHigh = 0;
    uint32_t m_fractionLow = 0;
};
static_assert(sizeof(ATime128) == 16);

inline bool ATimeIsLess(const ATime128& a, const ATime128& b) { return a < b; }
inline bool ATimeIsEqual(const ATime128& a, const ATime128& b) { return a == b; }
double ATime128WholeSeconds(const ATime128& t);
double ATime128FractionAsDouble(const ATime128& t);  // from 0 up to, but not, 1

inline constexpr ATime128 k1970Time = ATime128::FromParts(2'082'844'800, 0);
inline constexpr ATime128 k2037Time = ATime128::FromParts(4'228'765'200, 0);  // 2038-01-01 01:00:00
inline constexpr ATime128 kMinParsedTime = ATime128::FromParts(-9'593'251'200, 0);  // 1600-01-01
inline constexpr ATime128 kMaxParsedTime = ATime128::FromParts(34'618'060'800, 0);  // 3001-01-01
// The epoch in 100-nanosecond ticks since 1601-01-01, the unit of file times of other systems.
inline constexpr ATime128 k_1904FileTime = ATime128::FromParts(95'616'288'000'000'000, 0);

ATime128 FileTimeToATime128(uint32_t ticksHigh, uint32_t ticksLow);
int32_t PinToParsedTimeRange(ATime128* t);  // 1 when t lay outside what text can be read as, and was moved

// Between a seconds count since 1904 and one since 1970; both wrap.
constexpr uint32_t StdToT(uint32_t secondsSince1904) { return secondsSince1904 - k1970Time.GetSeconds32(); }
constexpr uint32_t TToStd(uint32_t secondsSince1970) { return secondsSince1970 + k1970Time.GetSeconds32(); }

// Clocks, for any thread.

struct SecsAndMillis {
    uint32_t seconds;
    uint16_t millis;  // 0 to 999
};

void GetCurrentATime128(ATime128* now);  // 0 when the clock cannot be read
void GetFloat64Time(double* now);
uint32_t TimeInSecs();  // the seconds count, rounded; it wraps in 2040
void GetCurrentSecsAndMillis(SecsAndMillis* now);

uint32_t MilliSecs();  // since some moment before start-up; it wraps every 49 days
// a - b, right across the wrap: positive when a is later.
constexpr int32_t MillisecCmp(uint32_t a, uint32_t b) { return int32_t(a - b); }

// The calendar. Functions that return an int32_t give 0, or 1 when there is no such time.
// A utc of 0 means local time: before 1960 it always fails, since the offset of those years isn't known.

struct DateRec {
    int32_t second, minute, hour;
    int32_t day, month, year;  // 1 to 31, 1 to 12, all digits
    int32_t dayOfWeek;         // 1 is Sunday
    int32_t dayOfYear;         // 1 to 366
    int32_t isDST;
};
static_assert(sizeof(DateRec) == 36);

struct JQDateRec {
    double fraction;  // of the second, below 1
    DateRec date;
};

uint32_t DateToJulianDay(uint16_t day, uint16_t month, uint16_t year);  // 0: no such month

// The fraction goes to a pointer that may be null.
[[nodiscard]] int32_t ATime128ToUTCTm(const ATime128& t, struct tm* fields, uint64_t* fraction);
[[nodiscard]] int32_t ATime128ToTm(const ATime128& t, struct tm* fields, uint64_t* fraction, int32_t utc);
// A time less than 10^-15 s before a whole second counts as that second.
[[nodiscard]] int32_t ATime128ToTmAndFraction(const ATime128& t, struct tm* fields, double* fraction, int32_t utc);

// Hours, minutes and seconds out of range carry. A null fraction is 0; only the part of a double behind the
// point counts. On failure t is 0.
[[nodiscard]] int32_t UTCTmToATime128(const struct tm* fields, const uint64_t* fraction, ATime128* t);
[[nodiscard]] int32_t TmToATime128(const struct tm* fields, const uint64_t* fraction, ATime128* t, int32_t utc);
[[nodiscard]] int32_t TmToATime128Float(const struct tm* fields, const double* fraction, ATime128* t, int32_t utc);

// Replaces the year by one between 1991 and 2018 with the same calendar, for which the C library knows local
// time. The day of the week and of the year must be set. yearOffset may be null: real year - new year.
void MapToProxyYear(struct tm* fields, int32_t* yearOffset);

[[nodiscard]] int32_t ATime128ToJQDateRec(const ATime128& t, int32_t utc, JQDateRec* date);
[[nodiscard]] int32_t JQDateRecToATime128(const JQDateRec* date, int32_t utc, ATime128* t);
void SecsToDate(uint32_t seconds, DateRec* date);  // local time
uint32_t DateToSecs(const DateRec* date);          // local time; 0 when there is no such time

// Fractions of a second as decimal digits, and back.

// "0", the decimal point and the digits replace the text.
[[nodiscard]] MgErr FractionToDecimalDigits(uint64_t fraction, int32_t digits, JQSubString* text);
// Reads a decimal point and digits, behind white space. 1: there are none, and the cursor stays.
[[nodiscard]] int32_t ParseDecimalFraction(const uint8_t** cursor, const uint8_t* end, uint64_t* fraction);

// Local times as text. The buffers have room for 128 bytes, where date and time come together for 256.

char* TimeCStringInto(uint32_t seconds, int32_t withSeconds, char* buffer);
// Mode 0: 12/31/03, 1: Wednesday, December 31, 2003, 2: Wed, Dec 31, 2003, 3: 12/31/2003.
char* DateCStringInto(uint32_t seconds, int32_t mode, char* buffer);
char* TimeCStringWithMillisInto(const SecsAndMillis* time, char* buffer);
char* DateTimeCStringInto(uint32_t seconds, char* buffer);
char* DateTimeWithMillisCString(const SecsAndMillis* time, char* buffer);

// The same in buffers of their own, which the next call overwrites: not for several threads.
char* TimeCString(uint32_t seconds, int32_t withSeconds);
char* DateCString(uint32_t seconds, int32_t mode);  // 0 to 2; all above give 2
char* ASCIITime(uint32_t seconds);

// The names and formats that dates are written with (text/LocaleInfo.h): made first, completed later in start-up.
MgErr TimeMgrInit();             // kMemErr, which start-up may ignore: only names of days and months are missing
int32_t TimeMgrLoadZoneNames();  // 1 when the system has a name for its time zone
void TimeMgrUninit();
