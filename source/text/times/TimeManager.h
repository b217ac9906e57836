// Conversion of absolute times to calendar dates and to fixed text formats.
#pragma once
#include "core/times/Clock.h"
#include "platform/OutsideApi.h"
#include <ctime>

class JQSubString;

// Functions that return an int32_t return 0 on success, and 1 if there is no such time. With utc 0
// they use local time, and always fail before 1960, since the time zone's offset in those years
// isn't known.

struct DateRec {
    int32_t second, minute, hour;
    int32_t day, month, year;  // day 1 to 31, month 1 to 12, year with all digits
    int32_t dayOfWeek;         // 1 is Sunday
    int32_t dayOfYear;         // 1 to 366
    int32_t isDST;
};
static_assert(sizeof(DateRec) == 36);

struct JQDateRec {
    double fraction;  // of a second, below 1
    DateRec date;
};

uint32_t DateToJulianDay(uint16_t day, uint16_t month, uint16_t year);  // returns 0 if there is no such month

// Store the fraction of the second in *fraction, which may be null.
[[nodiscard]] int32_t ATime128ToUTCTm(const ATime128& t, struct tm* fields, OrNull<uint64_t*> fraction);
[[nodiscard]] int32_t ATime128ToTm(const ATime128& t, struct tm* fields, OrNull<uint64_t*> fraction, bool utc);
// A time less than 10^-15 s before a whole second is rounded up to that second.
[[nodiscard]] int32_t ATime128ToTmAndFraction(const ATime128& t, struct tm* fields, OrNull<double*> fraction, bool utc);

// Hours, minutes and seconds out of range are carried over. A null fraction stands for 0; of a
// double only the part behind the decimal point is used. On failure t becomes 0.
[[nodiscard]] int32_t UTCTmToATime128(const struct tm* fields, OrNull<const uint64_t*> fraction, ATime128* t);
[[nodiscard]] int32_t TmToATime128(const struct tm* fields, OrNull<const uint64_t*> fraction, ATime128* t, bool utc);
[[nodiscard]] int32_t TmToATime128Float(const struct tm* fields, OrNull<const double*> fraction, ATime128* t, bool utc);

// Replaces the year by one between 1991 and 2018 with the same calendar, for which the C library
// knows local time. The day of the week and the day of the year must be set. Stores the real year
// minus the new one in *yearOffset, which may be null.
void MapToProxyYear(struct tm* fieldsInOut, OrNull<int32_t*> yearOffset);

[[nodiscard]] int32_t ATime128ToJQDateRec(const ATime128& t, Bool32 utc, JQDateRec* date);
[[nodiscard]] int32_t JQDateRecToATime128(const JQDateRec* date, Bool32 utc, ATime128* t);
void SecsToDate(uint32_t seconds, DateRec* date);      // local time
CPP_API uint32_t DateToSecs(const DateRec* date);  // local time; returns 0 if there is no such time

// Fractions of a second as decimal digits.

// Replaces the text by "0", the decimal point and the digits. Returns kArgErr if the text can't
// grow.
[[nodiscard]] MgErr FractionToDecimalDigits(uint64_t fraction, int32_t digits, JQSubString* text);
// Reads a decimal point and digits, which may follow white space. If there are none, returns 1 and
// leaves the cursor where it was.
[[nodiscard]] int32_t ParseDecimalFraction(const uint8_t** cursor, const uint8_t* end, OrNull<uint64_t*> fraction);

enum DateStyle : int32_t { kShortDate = 0, kLongDate = 1, kMediumDate = 2, kShortDateWithCentury = 3 };
// Write local times as text. The buffer needs room for 128 bytes, or for 256 if date and time are
// written together.

char* TimeCStringInto(uint32_t seconds, Bool32 withSeconds, char* buffer);
// The styles look like 12/31/03; Wednesday, December 31, 2003; Wed, Dec 31, 2003; 12/31/2003.
char* DateCStringInto(uint32_t seconds, DateStyle style, char* buffer);
char* TimeCStringWithMillisInto(const SecsAndMillis* time, char* buffer);
char* DateTimeCStringInto(uint32_t seconds, char* buffer);
char* DateTimeWithMillisCString(const SecsAndMillis* time, char* buffer);

// Return the text in static buffers that the next call overwrites, so they aren't safe with several
// threads.
CPP_API char* TimeCString(uint32_t seconds, bool withSeconds);
CPP_API char* DateCString(uint32_t seconds, DateStyle style);  // kShortDateWithCentury isn't supported, and gives kMediumDate
CPP_API char* ASCIITime(uint32_t seconds);

// Prepares the names and formats for writing dates (text/LocaleInfo.h). Call TimeMgrInit first; the
// rest is loaded later during start-up.
MgErr TimeMgrInit();             // start-up may ignore kMemErr: only the names of days and months are missing then
int32_t TimeMgrLoadZoneNames();  // returns 1 if the system has a name for its time zone
void TimeMgrUninit();
