// Converts absolute and relative times to text and back, with the time formats of
// text/strings/FormatParser.h. Formats must come from GetExpandedTimeFormat, which replaces %c, %x
// and %X by the system's own formats.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/FormatParser.h"
#include "text/times/TimeManager.h"

// Results of TimeFormatParser::IterText.
enum TimeTextStatus : int32_t {
    kTimeTextPlaceholder = 154,  // the text has a placeholder in place of the field, so there is no value to store
    kRelFractionErr = 142,       // the fraction of a relative time is invalid
    kLiteralErr = -16,           // the text differs from the format
    kTimeCodeErr = -17,
    kHourErr = -130,
    kHour12Err = -131,
    kMinuteErr = -132,
    kSecondErr = -133,
    kDayErr = -134,
    kMonthErr = -135,
    kShortYearErr = -136,
    kYearErr = -137,
    kDayOfYearErr = -138,
    kSundayWeekErr = -139,
    kWeekdayErr = -140,
    kMondayWeekErr = -141,
    kFractionErr = -142,
    kShortDayNameErr = -143,
    kDayNameErr = -144,
    kMonthNameErr = -145,
    kShortMonthNameErr = -146,
    kZoneErr = -147,
    kAMPMErr = -148,
};

// The units of relative times, the largest first. %u, the fraction, isn't a unit.
struct RelTimeUnit {
    uint8_t code;
    int32_t seconds;
    TimeTextStatus err;  // returned if the text lacks this unit
};
inline constexpr RelTimeUnit kRelTimeUnits[] = {
    {'W', 604800, kMondayWeekErr}, {'D', 86400, kDayErr}, {'H', 3600, kHourErr}, {'M', 60, kMinuteErr},
    {'S', 1, kSecondErr},
};
constexpr const RelTimeUnit* FindRelTimeUnit(uint8_t letter)  // null if there is no such unit
{
    for (const RelTimeUnit& unit : kRelTimeUnits)
        if (unit.code == letter)
            return &unit;
    return nullptr;
}

extern "C" {

// These functions store the text in a handle variable, which may hold null. If append is 0, the
// text replaces the old one. They change nothing if they fail. With utc 0 they use local time.

// The fraction of a second is calculated to at least fractionDigits digits, so that a format with
// one digit more doesn't round twice. Times outside kMinParsedTime to kMaxParsedTime, which
// couldn't be read back, give placeholders such as YYYY-MM-DD. So do local times before 1960, for
// which no time zone rules are known. These include time stamps that were never set.
[[nodiscard]] MgErr AbsTimeToText(const JQSubString& expandedFormat, const ATime128* t, LStrHandle* text, Bool32 append,
                                  int32_t fractionDigits, Bool32 utc);
// Divides the seconds among the units of the format, the largest unit first. The second argument is
// no longer used, but external libraries still pass it.
[[nodiscard]] MgErr RelTimeToText(const JQSubString& format, OrNull<const void*> unused, LStrHandle* text, Bool32 append, double seconds);

// Writes the decimal point and the digits of a fraction.
OUTSIDE_API [[nodiscard]] MgErr FractionText(LStrHandle* text, int32_t digits, Bool32 append, int32_t minDigits,
                                             double fraction);
// Writes the placeholder for the parser's current code, for a field without a value.
[[nodiscard]] MgErr TimeCodePlaceholder(const TimeFormatParser& parser, LStrHandle* text, Bool32 append);

// These functions start reading at the offset and move it behind what was read. They return 0 or
// kArgErr.

// Fields that the text doesn't set keep their values from *timeInOut, which is unchanged after an
// error.
[[nodiscard]] MgErr TextToAbsTime(const JQSubString& expandedFormat, const JQSubString& text, int32_t* offsetInOut, ATime128* timeInOut,
                                  Bool32 utc);
// Reads a local time. The format may contain %c, %x and %X.
OUTSIDE_API [[nodiscard]] MgErr TextToAbsTimeFromG(const JQSubString& format, const JQSubString& text, ATime128* timeInOut,
                                                   int32_t* offsetInOut);
// The text may also be an infinity or "nan".
[[nodiscard]] MgErr TextToRelTime(const JQSubString& format, const JQSubString& text, int32_t* offsetInOut,
                                  double* seconds);

}
