/*
 * Checks the parsing of printf-like format strings at three levels. ParseFormatSpec reads one
 * conversion into a FormatSpec, UnescapeLiteral reads the text between conversions, and
 * FormatStringParser walks through a whole format with pieces of both kinds. The low-level
 * functions move a cursor over what they used, which the tests measure as a length. Time
 * conversions may hold a format of their own in angle brackets.
 */
#include "support/DebugLines.h"
#include "text/strings/FormatParser.h"
#include "text/strings/StringUtils.h"
#include <gtest/gtest.h>

static std::string Text(const JQSubString& view)
{
    return std::string(reinterpret_cast<const char*>(view.dataPtr), size_t(view.length));
}

// Returns the parser's status and, if wanted, how many bytes the cursor moved. The end pointer is
// passed separately, so the parser doesn't depend on a terminating zero.
static int32_t Parse(const std::string& text, FormatSpec* spec, ptrdiff_t* length = nullptr)
{
    const auto* start = reinterpret_cast<const uint8_t*>(text.data());
    const uint8_t* cursor = start;
    const int32_t err = ParseFormatSpec(&cursor, start + text.size(), spec);
    if (length)
        *length = cursor - start;
    return err;
}

static std::string ToText(const FormatSpec& spec)
{
    LStrHandle text = nullptr;
    EXPECT_EQ(FormatSpecToString(&spec, &text, false), kNoErr);
    return StdStringFromLStr(text, 1);
}

TEST(FormatSpec, TakesItsParts)
{
    FormatSpec spec;
    ptrdiff_t length;
    ASSERT_EQ(Parse("%-^#+08.3f rest", &spec, &length), 0);
    EXPECT_EQ(length, 10);
    EXPECT_TRUE(spec.leftJustify && spec.engineering && spec.alternate && spec.plus);
    // The first 0 is the padding flag and only the 8 is the width; otherwise the width would still
    // be 8 but the padding lost.
    EXPECT_EQ(spec.pad, '0');
    EXPECT_EQ(spec.width, 8);
    EXPECT_EQ(spec.precision, 3);
    EXPECT_FALSE(spec.significantDigits);
    EXPECT_EQ(spec.conversion, 'f');

    // After "_" the number is the count of significant digits and not the width. The width is 0
    // again although the same object held 8 before, so parsing resets what it doesn't find.
    ASSERT_EQ(Parse("%_4g", &spec), 0);
    EXPECT_TRUE(spec.significantDigits);
    EXPECT_EQ(spec.precision, 4);
    EXPECT_EQ(spec.width, 0);

    ASSERT_EQ(Parse("%5<%H%>%%>t", &spec, &length), 0);  // "%>" doesn't end the embedded format, but the ">" after "%%" does
    EXPECT_EQ(length, 11);
    // The offset counts from the percent sign: "%5<" takes 3 bytes, and the 6 of "%H%>%%" follow.
    EXPECT_EQ(spec.embeddedOffset, 3);
    EXPECT_EQ(spec.embeddedLength, 6);

    for (const auto& [text, separator] : {std::pair("%;", 0), {"%.;", '.'}, {"%,;", ','}}) {
        ASSERT_EQ(Parse(text, &spec), 0) << text;
        EXPECT_EQ(spec.conversion, '.');
        EXPECT_EQ(spec.decimalSeparator, separator);
    }
}

TEST(FormatSpec, IsWrittenAsItWasRead)
{
    // The flags are stored without their order, so a format only comes back unchanged if it has
    // them in the order used for writing. "%.0f" and "%_g" show that a precision of 0 is told from
    // a missing one.
    for (const char* text : {"%d", "%-+^#012.3e", "%_4g", "%_g", "%08x", "%.0f"}) {
        FormatSpec spec;
        ASSERT_EQ(Parse(text, &spec), 0) << text;
        EXPECT_EQ(ToText(spec), text);
    }
    FormatSpec spec;
    LStrHandle text = NewLStrFromStdString("x");
    // A new FormatSpec has no conversion letter and can't be written. The "x" survives the
    // failure, as the next result shows.
    EXPECT_EQ(FormatSpecToString(&spec, &text, false), kFailureErr);
    spec.conversion = 'd';
    EXPECT_EQ(FormatSpecToString(&spec, &text, true), kNoErr);
    EXPECT_EQ(StdStringFromLStr(text, 1), "x%d");
}

TEST(FormatSpec, RefusesWhatIsBroken)
{
    DebugLines lines;
    const std::pair<const char*, int32_t> cases[] = {
        {"%--d", kFormatFlagTwiceErr}, {"%00d", kFormatFlagTwiceErr}, {"%5", kFormatConversionErr},
        {"%", kFormatConversionErr},   {"%5.", kFormatConversionErr}, {"%<%H", kFormatConversionErr},
        {"%!", kFormatConversionErr},  {"d", kFormatNoPercentErr},    {"", kFormatNoPercentErr},
    };
    for (const auto& [text, err] : cases) {
        FormatSpec spec;
        ptrdiff_t length;
        EXPECT_EQ(Parse(text, &spec, &length), err) << text;
        // After an error the cursor is back at the percent sign, so a caller can't go on from the
        // middle of a broken conversion.
        EXPECT_EQ(length, 0) << text;
    }
    FormatSpec spec;
    // Offset 3 is already the end of "abc", so there is nothing to parse. In the next call the
    // offset moves from 1 to 3, just behind "%d".
    int32_t offset = 3;
    EXPECT_EQ(ParseFormatSpecInView(JQSubString("abc"), &offset, &spec), kFailureErr);
    offset = 1;
    EXPECT_EQ(ParseFormatSpecInView(JQSubString("a%dc"), &offset, &spec), kNoErr);
    EXPECT_EQ(offset, 3);
    EXPECT_EQ(ParseFormatSpec(nullptr, nullptr, &spec), kFormatArgErr);
}

TEST(TimeFormatBrackets, AreSkippedAsAWhole)
{
    // The length includes the closing bracket. "%>" doesn't close, so "<%>x>" is skipped whole,
    // and without a closing bracket everything up to the end is. Text that doesn't start with "<"
    // isn't touched.
    const std::pair<std::string, ptrdiff_t> cases[] = {{"<%H>t", 4}, {"<%>x>", 5}, {"<abc", 4}, {"<", 1}, {"x>", 0}, {"", 0}};
    for (const auto& [text, length] : cases) {
        const auto* start = reinterpret_cast<const uint8_t*>(text.data());
        const uint8_t* cursor = start;
        EXPECT_EQ(SkipTimeFormatBrackets(&cursor, start + text.size()), length ? 1 : 0) << text;
        EXPECT_EQ(cursor - start, length) << text;
    }
}

// Returns each piece: the text of a literal, or the letter and embedded format of a conversion. The last status follows.
static std::string Walk(FormatStringParser& parser)
{
    std::string pieces;
    // Starts from the beginning again, as the parser may have been moved before. The loop also
    // ends at a broken conversion, and the status tells the two endings apart.
    for (parser.Restart(); parser.HasMore(); parser.Next()) {
        if (parser.IsLiteral())
            pieces += "[" + Text(parser.GetLiteral()) + "]";
        else
            pieces += char(parser.GetSpec().conversion) + Text(parser.GetEmbedded()) + ' ';
    }
    return pieces + std::to_string(parser.GetStatus());
}

TEST(FormatStringParser, WalksPieceByPiece)
{
    // Status 21 means that the walk reached the end, which doesn't make the format valid: "%d%k"
    // is walked through although "k" is refused, and a format without any conversion isn't valid
    // either. A negative status comes from a conversion that can't be parsed, and the pieces
    // behind it are not visited.
    const struct {
        const char* format;
        const char* pieces;
        bool isValid;
    } cases[] = {
        {"a%%b%d%.3f%%", "[a%b]d f [%]21", true},
        {"%<%H:%M>t", "t%H:%M 21", true},
        {"%<%H:%Q>T", "T%H:%Q 21", true},
        {"%<%u>t", "t%u 21", false},
        {"%<%Q>t", "t%Q 21", false},
        {"%<%#>T", "T%# 21", false},
        {"100%", "[100%]21", false},
        {"%<x>f", "-12", false},
        {"%d%k", "d k 21", false},
        {"%d%--d%d", "d -22", false},
        {"", "21", false},
        {"text", "[text]21", false},
        {"%,;%f", ". f 21", true},
    };
    for (const auto& c : cases) {
        FormatStringParser parser{JQSubString(c.format)};
        EXPECT_EQ(parser.IsValid(), c.isValid) << c.format;
        EXPECT_EQ(Walk(parser), c.pieces) << c.format;
    }
}

TEST(FormatStringParser, GoesToTheFirstConversion)
{
    FormatStringParser parser;
    EXPECT_FALSE(parser.HasMore());
    // With true the parser skips the text in front and stands on the first conversion at once.
    // Without one it returns false and is at the end.
    EXPECT_TRUE(parser.Init(JQSubString("value: %5d%f"), true));
    EXPECT_EQ(parser.GetSpec().width, 5);
    EXPECT_EQ(Text(parser.GetPiece()), "%5d");
    EXPECT_FALSE(parser.Init(JQSubString("none"), true));
    EXPECT_EQ(parser.GetStatus(), kFormatAtEnd);
}

TEST(FormatStringParser, KnowsThePrecision)
{
    // A precision that isn't given depends on the letter: 6 for "f", 3 for "T". An embedded format
    // replaces that default, so "%<%H>T" without fractions of a second gives 0, and "%4u" inside
    // gives 4.
    const std::pair<const char*, int32_t> cases[] = {
        {"%d", 0}, {"%f", 6}, {"%T", 3}, {"%.2f", 2}, {"%<%H:%M:%S%4u>t", 4}, {"%<%.2X %x>T", 2}, {"%<%H>T", 0},
    };
    for (const auto& [format, precision] : cases) {
        FormatStringParser parser;
        ASSERT_TRUE(parser.Init(JQSubString(format), true)) << format;
        EXPECT_EQ(parser.GetPrecision(), precision) << format;
    }
}

TEST(UnescapeLiteral, StopsAtASinglePercentSign)
{
    const struct {
        std::string text;
        const char* literal;
        ptrdiff_t length;
    } cases[] = {{"ab%d", "ab", 2}, {"a%%b%%%d", "a%b%", 6}, {"%%%%", "%%", 4}, {"a%", "a%", 2}, {"%d", "", 0}, {"", "", 0}};
    for (const auto& c : cases) {
        const auto* start = reinterpret_cast<const uint8_t*>(c.text.data());
        const uint8_t* cursor = start;
        JQSubString literal;
        // Text with "%%" joined into one sign isn't found in one piece in the source, so it needs
        // this string, which has to live as long as the view is used.
        std::string storage;
        ASSERT_EQ(UnescapeLiteral(&cursor, start + c.text.size(), &literal, &storage), kNoErr);
        EXPECT_EQ(Text(literal), c.literal);
        EXPECT_EQ(cursor - start, c.length) << c.text;
    }
    DebugLines lines;
    EXPECT_EQ(UnescapeLiteral(nullptr, nullptr, nullptr, nullptr), kArgErr);
    EXPECT_EQ(lines.Take(), std::vector<DebugLine>({{kDWarnInternal, "Bad Args"}}));
}
