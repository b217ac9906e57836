// Times as fixed texts, and the start and end of the time manager.
#include "text/times/TimeManager.h"
#include "core/DebugStream.h"
#include "text/strings/CString.h"
#include "text/LocaleInfo.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>

// The limit that strftime gets, whatever room the caller's buffer has. A date followed by a time
// can take this much twice, hence the doubled buffer in ASCIITime.
static constexpr size_t kTextSize = 128;

static char* LocalTimeText(uint32_t seconds, const char* format, char* buffer)
{
    struct tm fields;
    // strftime runs only if the conversion has filled the fields. If the text doesn't fit,
    // strftime returns 0 and leaves the buffer's contents undefined, so both failures end in an
    // empty text.
    if (ATime128ToTm(ATime128(0, seconds, 0, 0), &fields, nullptr, 0) ||
        !strftime(buffer, kTextSize, format, &fields))
        buffer[0] = 0;
    return buffer;
}

char* TimeCStringInto(uint32_t seconds, Bool32 withSeconds, char* buffer)
{
    return LocalTimeText(seconds, withSeconds ? "%I:%M:%S %p" : "%I:%M %p", buffer);
}

char* DateCStringInto(uint32_t seconds, DateStyle style, char* buffer)
{
    static constexpr const char* formats[] = {"%m/%d/%y", "%A, %B %d, %Y", "%a, %b %d, %Y", "%m/%d/%Y"};
    // The cast turns a negative style into a huge number, so one comparison catches both ends of
    // the range. The buffer is then left as it was, not emptied.
    if (uint32_t(style) >= std::size(formats)) {
        DBG_REPORT(kDWarnInternal, "Invalid mode");
        return buffer;
    }
    return LocalTimeText(seconds, formats[style], buffer);
}

char* TimeCStringWithMillisInto(const SecsAndMillis* time, char* buffer)
{
    TimeCStringInto(time->seconds, 1, buffer);
    char* behindDigits = buffer + std::strlen(buffer);
    // Goes back over the AM/PM part to the last digit, since the milliseconds belong to the
    // seconds: 7 ms turn "03:04:05 PM" into "03:04:05.007 PM".
    while (behindDigits != buffer && !IsDigit(uint8_t(behindDigits[-1])))
        --behindDigits;
    // A copy is needed because sprintf writes over the place where this part stands.
    const std::string rest = behindDigits;
    std::sprintf(behindDigits, ".%03d%s", time->millis, rest.c_str());
    return buffer;
}

static char* Behind(char* text)
{
    const size_t length = std::strlen(text);
    // The space replaces the terminator, so the text has no end until the caller writes another
    // text at the returned position.
    text[length] = ' ';
    return text + length + 1;
}

char* DateTimeCStringInto(uint32_t seconds, char* buffer)
{
    TimeCStringInto(seconds, 1, Behind(DateCStringInto(seconds, kMediumDate, buffer)));
    return buffer;
}

char* DateTimeWithMillisCString(const SecsAndMillis* time, char* buffer)
{
    TimeCStringWithMillisInto(time, Behind(DateCStringInto(time->seconds, kShortDate, buffer)));
    return buffer;
}

char* TimeCString(uint32_t seconds, bool withSeconds)
{
    static char buffer[kTextSize];
    return TimeCStringInto(seconds, withSeconds, buffer);
}

char* DateCString(uint32_t seconds, DateStyle style)
{
    static char buffer[2 * kTextSize];
    // Clamping keeps the style inside the table of DateCStringInto, so its report can't occur from
    // here. A negative style gives kShortDate.
    return DateCStringInto(seconds, std::clamp(style, kShortDate, kMediumDate), buffer);
}

char* ASCIITime(uint32_t seconds)
{
    static char buffer[2 * kTextSize];
    return DateTimeCStringInto(seconds, buffer);
}

MgErr TimeMgrInit() { return GetLocaleInstance().Create(); }
int32_t TimeMgrLoadZoneNames() { return GetLocaleInstance().LoadTimeZoneNames(); }
void TimeMgrUninit() { GetLocaleInstance().Release(); }
