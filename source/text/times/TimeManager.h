// Absolute times in the calendar and in the fixed text forms.
#pragma once
#include "core/times/Clock.h"
#include "platform/OutsideApi.h"
#include <ctime>

class JQSubString;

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
[[nodiscard]] int32_t ATime128ToUTCTm(const ATime128& t, struct tm* fields, OrNull<uint64_t*> fraction);
[[nodiscard]] int32_t ATime128ToTm(const ATime128& t, struct tm* fields, OrNull<uint64_t*> fraction, bool utc);
// A time less than 10^-15 s before a whole second counts as that second.
[[nodiscard]] int32_t ATime128ToTmAndFraction(const ATime128& t, struct tm* fields, OrNull<double*> fraction, bool utc);

// Hours, minutes and seconds out of range carry. A null fraction is 0; only the part of a double behind the
// point counts. On failure t is 0.
[[nodiscard]] int32_t UTCTmToATime128(const struct tm* fields, OrNull<const uint64_t*> fraction, ATime128* t);
[[nodiscard]] int32_t TmToATime128(const struct tm* fields, OrNull<const uint64_t*> fraction, ATime128* t, bool utc);
[[nodiscard]] int32_t TmToATime128Float(const struct tm* fields, OrNull<const double*> fraction, ATime128* t, bool utc);

// Replaces the year by one between 1991 and 2018 with the same calendar, for which the C library knows local
// time. The day of the week and of the year must be set. yearOffset may be null: real year - new year.
void MapToProxyYear(struct tm* fieldsInOut, OrNull<int32_t*> yearOffset);

[[nodiscard]] int32_t ATime128ToJQDateRec(const ATime128& t, Bool32 utc, JQDateRec* date);
[[nodiscard]] int32_t JQDateRecToATime128(const JQDateRec* date, Bool32 utc, ATime128* t);
void SecsToDate(uint32_t seconds, DateRec* date);  // local time
OUTSIDE_API uint32_t DateToSecs(const DateRec* date);          // local time; 0 when there is no such time

// Fractions of a second as decimal digits, and back.

// "0", the decimal point and the digits replace the text.
[[nodiscard]] MgErr FractionToDecimalDigits(uint64_t fraction, int32_t digits, JQSubString* text);  // text: one that can grow, else kArgErr
// Reads a decimal point and digits, behind white space. 1: there are none, and the cursor stays.
[[nodiscard]] int32_t ParseDecimalFraction(const uint8_t** cursor, const uint8_t* end, OrNull<uint64_t*> fraction);

enum DateStyle : int32_t { kShortDate = 0, kLongDate = 1, kMediumDate = 2, kShortDateWithCentury = 3 };
// Local times as text. The buffers have room for 128 bytes, where date and time come together for 256.

// buffer: room for 128 bytes.
char* TimeCStringInto(uint32_t seconds, Bool32 withSeconds, char* buffer);
// 12/31/03; Wednesday, December 31, 2003; Wed, Dec 31, 2003; 12/31/2003.
char* DateCStringInto(uint32_t seconds, DateStyle style, char* buffer);
char* TimeCStringWithMillisInto(const SecsAndMillis* time, char* buffer);
// buffer: room for 256 bytes.
char* DateTimeCStringInto(uint32_t seconds, char* buffer);
char* DateTimeWithMillisCString(const SecsAndMillis* time, char* buffer);

// The same in buffers of their own, which the next call overwrites: not for several threads.
OUTSIDE_API char* TimeCString(uint32_t seconds, bool withSeconds);
OUTSIDE_API char* DateCString(uint32_t seconds, DateStyle style);  // not the last: it gives the one before it
OUTSIDE_API char* ASCIITime(uint32_t seconds);

// The names and formats that dates are written with (text/LocaleInfo.h): made first, completed later in start-up.
MgErr TimeMgrInit();             // kMemErr, which start-up may ignore: only names of days and months are missing
int32_t TimeMgrLoadZoneNames();  // 1 when the system has a name for its time zone
void TimeMgrUninit();
