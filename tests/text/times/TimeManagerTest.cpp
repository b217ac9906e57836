/*
 * Checks the texts that the time functions make of a count of seconds in local time, and what
 * happens with a date style they do not know. The expected texts hold for the Berlin zone, which
 * the first test sets before it calls anything.
 */
#include "support/DebugLines.h"
#include "text/times/TimeManager.h"
#include "text/times/TimeZone.h"
#include <gtest/gtest.h>

constexpr uint32_t kEvening = 3155753472;  // 2003-12-31 22:11:12 UTC

TEST(TimeTexts, FollowTheFixedFormats)
{
    // Berlin is one hour ahead of UTC in December, so 22:11:12 UTC is printed as 11:11:12 PM.
    const TimeZone zone(kBerlin);
    char buffer[256];
    const SecsAndMillis withMillis = {kEvening, 45};
    // The calls share one buffer. Each text is copied into a std::string before the next call
    // overwrites it, so the first member must not become a pointer.
    const std::pair<std::string, const char*> cases[] = {
        {TimeCStringInto(kEvening, 1, buffer), "11:11:12 PM"},
        {TimeCStringInto(kEvening, 0, buffer), "11:11 PM"},
        {DateCStringInto(kEvening, kShortDate, buffer), "12/31/03"},
        {DateCStringInto(kEvening, kLongDate, buffer), "Wednesday, December 31, 2003"},
        {DateCStringInto(kEvening, kMediumDate, buffer), "Wed, Dec 31, 2003"},
        {DateCStringInto(kEvening, kShortDateWithCentury, buffer), "12/31/2003"},
        {TimeCStringWithMillisInto(&withMillis, buffer), "11:11:12.045 PM"},
        {DateTimeCStringInto(kEvening, buffer), "Wed, Dec 31, 2003 11:11:12 PM"},
        {DateTimeWithMillisCString(&withMillis, buffer), "12/31/03 11:11:12.045 PM"},
        {TimeCString(kEvening, true), "11:11:12 PM"},
        {DateCString(kEvening, kShortDateWithCentury), "Wed, Dec 31, 2003"},  // stored texts depend on this form
        {DateCString(kEvening, DateStyle(-1)), "12/31/03"},
        {ASCIITime(kEvening), "Wed, Dec 31, 2003 11:11:12 PM"},
        {DateCStringInto(0, kShortDate, buffer), ""},  // the local time is unknown
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(text, expected);
}

TEST(TimeTexts, RefuseAnotherMode)
{
    DebugLines lines;
    // The old content shows that a refused style leaves the buffer alone.
    char buffer[128] = "before";
    EXPECT_STREQ(DateCStringInto(kEvening, DateStyle(4), buffer), "before");
    EXPECT_EQ(lines.Take(), std::vector<DebugLine>({{kDWarnInternal, "Invalid mode"}}));
}
