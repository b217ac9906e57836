// Absolute and relative times as text and back, under the time formats of text/strings/FormatParser.h. The formats are
// those of GetExpandedTimeFormat: the system's own %c, %x and %X are written out already.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/FormatParser.h"
#include "text/times/TimeManager.h"

// What TimeFormatParser::IterText found.
enum TimeTextStatus : int32_t {
    kTimeTextPlaceholder = 154,  // the text names the field instead of giving it: nothing to store
    kRelFractionErr = 142,       // the fraction of a relative time isn't one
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

// The units of relative times, largest first; %u, the fraction, is none.
struct RelTimeUnit {
    uint8_t code;
    int32_t seconds;
    TimeTextStatus err;  // when a text doesn't have it
};
inline constexpr RelTimeUnit kRelTimeUnits[] = {
    {'W', 604800, kMondayWeekErr}, {'D', 86400, kDayErr}, {'H', 3600, kHourErr}, {'M', 60, kMinuteErr},
    {'S', 1, kSecondErr},
};
constexpr const RelTimeUnit* FindRelTimeUnit(uint8_t letter)  // null: none
{
    for (const RelTimeUnit& unit : kRelTimeUnits)
        if (unit.code == letter)
            return &unit;
    return nullptr;
}

extern "C" {

// Texts go to a handle variable, which may hold null; with append 0 they replace what is there. A failure
// changes nothing. A utc of 0 means local time.

// A fraction is worked out to at least fractionDigits digits, so that one more in the format isn't rounded twice.
// Times that text cannot be read as (kMinParsedTime to kMaxParsedTime) give placeholders such as YYYY-MM-DD; so do local times
// before 1960, of which no rules are known, and with them the time stamps that nobody has set.
[[nodiscard]] MgErr AbsTimeToText(const JQSubString& expandedFormat, const ATime128* t, LStrHandle* text, Bool32 append,
                                  int32_t fractionDigits, Bool32 utc);
// Each unit of the format takes the whole count of its seconds, the largest first. Outside libraries hand over a second
// argument that means nothing any more.
[[nodiscard]] MgErr RelTimeToText(const JQSubString& format, OrNull<const void*> unused, LStrHandle* text, Bool32 append, double seconds);

// The decimal point and digits of a fraction.
OUTSIDE_API [[nodiscard]] MgErr FractionText(LStrHandle* text, int32_t digits, Bool32 append, int32_t minDigits,
                                             double fraction);
// What stands for the parser's current code when there is no value.
[[nodiscard]] MgErr TimeCodePlaceholder(const TimeFormatParser& parser, LStrHandle* text, Bool32 append);

// Reading starts at the offset, which moves behind what was read. Results are 0 or kArgErr.

// t supplies every field that the text doesn't set, and stays on failure.
[[nodiscard]] MgErr TextToAbsTime(const JQSubString& expandedFormat, const JQSubString& text, int32_t* offsetInOut, ATime128* timeInOut,
                                  Bool32 utc);
// In local time, under a format that may hold %c, %x and %X.
OUTSIDE_API [[nodiscard]] MgErr TextToAbsTimeFromG(const JQSubString& format, const JQSubString& text, ATime128* timeInOut,
                                                   int32_t* offsetInOut);
// The text may also be an infinity or "nan".
[[nodiscard]] MgErr TextToRelTime(const JQSubString& format, const JQSubString& text, int32_t* offsetInOut,
                                  double* seconds);

}
