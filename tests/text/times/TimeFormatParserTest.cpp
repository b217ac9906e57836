/*
 * Checks how time formats are split into codes and literals, which formats count as valid, and how
 * codes for the system's formats are expanded into plain ones. Restart puts a parser on the first
 * piece and Next moves it on while HasMore holds; the getters tell about the current piece.
 * Expansion may also depend on the text to be read or the value to be shown.
 */
#include "support/DebugLines.h"
#include "text/strings/FormatParser.h"
#include "text/strings/StringUtils.h"
#include "text/times/TimeManager.h"
#include <gtest/gtest.h>

// The test framework makes a new object for each test, so TimeMgrInit and TimeMgrUninit enclose
// each one.
class TimeFormats : public testing::Test {
protected:
    TimeFormats() { TimeMgrInit(); }
    ~TimeFormats() { TimeMgrUninit(); }
};

static std::string Text(const JQSubString& view)
{
    return std::string(reinterpret_cast<const char*>(view.dataPtr), size_t(view.length));
}

TEST_F(TimeFormats, AreWalkedPieceByPiece)
{
    // The number is the width, or the precision if there is one: %5.6X gives 6. Unknown codes join
    // the text beside them as a literal with status 12, which IsValid(true) accepts and
    // IsValid(false) refuses. A format that breaks off after # ends with -13 and not 21.
    const struct {
        const char* format;
        const char* pieces;  // codes with their flag and number; literals in brackets with their status
        bool isValid, isStrictlyValid;
    } cases[] = {
        {"%H:%M:%S%3u", "H0 [:]0 M0 [:]0 S0 u3 21", true, true},
        {"%#d%2u%.4u%5.6X", "#d0 u2 u4 X6 21", true, true},
        {"100%% %Y", "[100% ]0 Y0 21", true, true},
        {"%Q%%x%Y", "[%Q%x]12 Y0 21", false, true},
        {"%5", "[%5]12 21", false, true},
        {"%H%#", "H0 -13", false, false},
        {"", "21", true, true},
    };
    for (const auto& c : cases) {
        TimeFormatParser parser{JQSubString(c.format)};
        std::string pieces;
        for (parser.Restart(); parser.HasMore(); parser.Next()) {
            if (parser.IsLiteral())
                pieces += "[" + Text(parser.GetLiteral()) + "]" + std::to_string(parser.GetStatus()) + ' ';
            else
                pieces += (parser.HasAlternate() ? "#" : "") + std::string(1, char(parser.GetCode())) +
                          std::to_string(parser.GetNumber()) + ' ';
        }
        EXPECT_EQ(pieces + std::to_string(parser.GetStatus()), c.pieces);
        EXPECT_EQ(parser.IsValid(false), c.isValid) << c.format;
        EXPECT_EQ(parser.IsValid(true), c.isStrictlyValid) << c.format;
    }
}

TEST_F(TimeFormats, OfRelativeTimesHaveOnlyUnits)
{
    // A fraction needs another unit beside it and may appear once. Text without a unit is refused,
    // and so are codes for dates.
    for (const char* good : {"%H:%M:%S%3u", "%#W weeks %D", "%S", "%%%S%"})
        EXPECT_TRUE(RelTimeFormatParser(JQSubString(good)).IsValid()) << good;
    for (const char* bad : {"%u", "%S%u%u", "%S%d", "%S%Y", "%S%Q", "%S%#", "", "x"})
        EXPECT_FALSE(RelTimeFormatParser(JQSubString(bad)).IsValid()) << bad;
}

TEST_F(TimeFormats, OfTheSystemKeepFlagAndNumberOfTheCode)
{
    // For %c and %X the number goes to the fraction of seconds. For %x, 1 or 2 chooses short or
    // long names, and the flag goes to both month and day.
    const std::pair<const char*, const char*> cases[] = {
        {"%c", "%H:%M:%S %m/%d/%Y"}, {"%3c", "%H:%M:%S%3u %m/%d/%Y"}, {"%X", "%H:%M:%S"},
        {"%#X", "%#H:%M:%S"},       {"%.6X", "%H:%M:%S%6u"},         {"%x", "%m/%d/%Y"},
        {"%1x", "%a, %b %d, %Y"},    {"%2x", "%A, %B %d, %Y"},        {"%#x", "%#m/%#d/%Y"},
    };
    for (const auto& [code, format] : cases) {
        TimeFormatParser parser{JQSubString(code)};
        parser.Restart();
        JQLocalString system;
        ASSERT_EQ(parser.GetOSTimeFormat(&system), kNoErr) << code;
        EXPECT_EQ(Text(system), format) << code;
    }
    DebugLines lines;
    JQLocalString system;
    TimeFormatParser parser(JQSubString("%H"));
    parser.Restart();
    EXPECT_EQ(parser.GetOSTimeFormat(&system), kFormatSystemErr);
    EXPECT_EQ(lines.Take(), std::vector<DebugLine>({{kDWarnInternal, "GetOSTimeFormat bad Arg"}}));
}

TEST_F(TimeFormats, AreExpandedForTheirConversion)
{
    // Without a format in angle brackets, %t counts the fields of the text: 1:02 gives minutes and
    // seconds. If the text is empty, the size of the value decides, whatever its sign: -60 shows
    // minutes, 3600 hours. The .0 drops the fraction.
    const struct {
        const char* conversion;  // null if there is none: then the text itself is the format
        const char* text;
        double value;
        const char* format;
    } cases[] = {
        {nullptr, "%x at %3S%%", 0, "%m/%d/%Y at %S%3u%%"},
        {nullptr, "", 0, "%H:%M:%S%3u %m/%d/%Y"},
        {"%T", "", 0, "%H:%M:%S%3u %m/%d/%Y"},
        {"%.0T", "", 0, "%H:%M:%S %m/%d/%Y"},
        {"%<%Y %c>T", "", 0, "%Y %H:%M:%S %m/%d/%Y"},
        {"%<%M%%>t", "1:2:3", 0, "%M%%"},
        {"%t", "", 3600, "%H:%M:%S%3u"},
        {"%t", "", -60, "%M:%S%3u"},
        {"%.0t", "", 59.9, "%S"},
        {"%.0t", "-1:02:03 rest", 0, "%H:%M:%S"},
        {"%.0t", "1:02 rest", 0, "%M:%S"},
        {"%.0t", "1:x", 0, "%S"},
        {"%.0t", "1:2:3:4", 0, "%H:%M:%S"},
    };
    for (const auto& c : cases) {
        FormatStringParser parser;
        LStrHandle format = nullptr;
        if (c.conversion) {
            ASSERT_TRUE(parser.Init(JQSubString(c.conversion), true));
        }
        ASSERT_EQ(GetExpandedTimeFormat(c.conversion ? &parser : nullptr, JQSubString(c.text), &format, c.value), kNoErr);
        EXPECT_EQ(StdStringFromLStr(format, 1), c.format);
    }
    LStrHandle format = nullptr;
    // The failed call must leave format null, as the next one puts the default format into a null
    // handle.
    EXPECT_EQ(GetExpandedTimeFormat(nullptr, JQSubString("%#"), &format, 0), kArgErr);
    EXPECT_EQ(ExpandRelTimeSeparators(&format), kNoErr);
    EXPECT_EQ(StdStringFromLStr(format, 1), "%H:%M:%S");
}
