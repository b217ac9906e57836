#include "core/memory/MemoryManager.h"
#include "support/DebugLines.h"
#include "text/LocaleInfo.h"
#include "text/strings/StringUtils.h"
#include "text/times/TimeZone.h"
#include <functional>
#include <gtest/gtest.h>

class LocaleTimeTest : public testing::Test {
protected:
    LocaleTimeTest() { EXPECT_EQ(locale.Create(), kNoErr); }

    // Returns the text, with the error code before it if there is one.
    static std::string Get(const std::function<MgErr(LStrHandle*)>& get)
    {
        LStrHandle text = nullptr;
        const MgErr err = get(&text);
        const std::string found = StdStringFromLStr(text, 1);
        return err ? std::to_string(err) + found : found;
    }

    LocaleTime locale;
};

TEST_F(LocaleTimeTest, HasEnglishNames)
{
    EXPECT_EQ(Get([&](auto t) { return locale.GetDayName(0, t); }), "Sunday");
    EXPECT_EQ(Get([&](auto t) { return locale.GetShortDayName(6, t); }), "Sat");
    EXPECT_EQ(Get([&](auto t) { return locale.GetMonthName(11, t); }), "December");
    EXPECT_EQ(Get([&](auto t) { return locale.GetShortMonthName(8, t); }), "Sep");
    EXPECT_EQ(Get([&](auto t) { return locale.GetAMPM(t, 0, false); }), "AM");
    EXPECT_EQ(Get([&](auto t) { return locale.GetAMPM(t, 1, false); }), "PM");
    EXPECT_EQ(Get([&](auto t) { return locale.GetAMPM(t, 1, true); }), "");
    EXPECT_EQ(Get([&](auto t) { return locale.GetZoneName(t, kUTCZone); }), "UTC");
}

TEST_F(LocaleTimeTest, HasTheSystemsFormats)
{
    const char* formats[] = {":", "1", "%H:%M:%S %m/%d/%Y", "%H:%M:%S", "%m/%d/%Y", "%a, %b %d, %Y", "%A, %B %d, %Y"};
    for (uint32_t i = 0; i < std::size(formats); ++i)
        EXPECT_EQ(Get([&](auto t) { return locale.GetFormat(LocaleFormat(i), t); }), formats[i]);
}

TEST_F(LocaleTimeTest, ReportsBadArguments)
{
    DebugLines lines;
    EXPECT_EQ(Get([&](auto t) { return locale.GetFormat(kLocaleFormats, t); }), "1");
    EXPECT_EQ(Get([&](auto t) { return locale.GetDayName(7, t); }), "1");
    EXPECT_EQ(Get([&](auto t) { return locale.GetMonthName(-1, t); }), "1");
    EXPECT_EQ(Get([&](auto t) { return locale.GetZoneName(t, kLocaleZones); }), "1");
    EXPECT_EQ(locale.GetAMPM(nullptr, 0, false), kArgErr);
    EXPECT_EQ(lines.Take(), std::vector<DebugLine>({{kDWarnInternal, "Unhandled format code"},
                                                    {kDWarnInternal, "Bad args"},
                                                    {kDWarnInternal, "Bad args"},
                                                    {kDWarnInternal, "Bad arg"},
                                                    {kDWarnInternal, "Bad storage"}}));
    locale.Release();
    EXPECT_EQ(Get([&](auto t) { return locale.GetDayName(0, t); }), "2");
    EXPECT_EQ(Get([&](auto t) { return locale.GetFormat(kLocaleTimeSeparator, t); }), "2");
}

TEST_F(LocaleTimeTest, FindsNamesInText)
{
    using Parse = std::function<int32_t(const uint8_t**, const uint8_t*)>;
    const auto bind = [&](auto parse) { return std::bind_front(parse, &locale); };
    const Parse ampm = [&](auto cursor, auto end) { return locale.ParseAMPM(cursor, end, false); };
    const struct {
        Parse parse;
        std::string text;
        int32_t found;
        ptrdiff_t length;
    } cases[] = {
        {bind(&LocaleTime::ParseMonthName), "march 5", 2, 5},
        {bind(&LocaleTime::ParseMonthName), "Mar", -1, 0},
        {bind(&LocaleTime::ParseMonthName), "", -1, 0},
        {bind(&LocaleTime::ParseShortMonthName), "Sept", 8, 3},
        {bind(&LocaleTime::ParseShortMonthName), "x", -1, 0},
        {bind(&LocaleTime::ParseDayName), "SATURDAY", 6, 8},
        {bind(&LocaleTime::ParseShortDayName), "sunday", 0, 3},
        {ampm, "pm", 1, 2},
        {ampm, "AMx", 0, 2},
        {ampm, "p", -1, 0},
    };
    for (const auto& c : cases) {
        const auto* start = reinterpret_cast<const uint8_t*>(c.text.data());
        const uint8_t* cursor = start;
        EXPECT_EQ(c.parse(&cursor, start + c.text.size()), c.found) << c.text;
        EXPECT_EQ(cursor - start, c.length) << c.text;
    }
}

TEST_F(LocaleTimeTest, TakesZoneNamesFromTheSystem)
{
    const struct {
        const char* rules;
        const char *standard, *daylight;
    } cases[] = {{kBerlin, "CET", "CEST"}, {kUTC, "UTC", ""}, {kSydney, "AEST", "AEDT"}};
    for (const auto& c : cases) {
        const TimeZone zone(c.rules);
        locale.Release();
        EXPECT_EQ(locale.LoadTimeZoneNames(), 1);
        EXPECT_EQ(Get([&](auto t) { return locale.GetZoneName(t, kStandardZone); }), c.standard);
        EXPECT_EQ(Get([&](auto t) { return locale.GetZoneName(t, kDaylightZone); }), c.daylight);
    }
    int32_t seconds;
    EXPECT_EQ(locale.GetGMTDelta(0, &seconds, nullptr), kArgErr);
}

TEST(LocaleAwareComparison, OnlyKnowsEmptyTexts)
{
    LStrHandle a = NewLStrFromStdString("a"), b = NewLStrFromStdString("b"), none = nullptr;
    const struct {
        LStrHandle *first, *second;
        int32_t result, error;
    } cases[] = {{&none, &a, -1, 0}, {&a, &none, 1, 0}, {&none, &none, 0, 0}, {&a, &b, 0, kNotSupportedErr}};
    for (const auto& c : cases) {
        int32_t error = 0;
        EXPECT_EQ(CompareStringLocaleAware(c.first, c.second, &error), c.result);
        EXPECT_EQ(error, c.error);
    }
    int32_t earlier = kMemErr;
    EXPECT_EQ(CompareStringLocaleAware(&none, &a, &earlier), 0);
    EXPECT_EQ(earlier, kMemErr);
    DSDisposeHandle(a);
    DSDisposeHandle(b);
}
