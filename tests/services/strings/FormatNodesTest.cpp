/*
 * Turns typed values into text by format string and compares the result, through DoStrPrintfNode
 * for whole argument lists and FormatConcat for a single value. Values gathers arguments with <<,
 * registering each type in its own map and keeping the data alive, then Print passes them on and
 * the call operator also expects success and returns the text. Most tests are tables of format,
 * value and expected text. The later ones check which memory is used and whether a changed format
 * or decimal point is noticed between calls.
 */
#include "services/strings/FormatNodes.h"
#include "core/memory/AllocTracker.h"
#include "files/paths/PathFunctions.h"
#include "support/DebugLines.h"
#include "support/Texts.h"
#include "text/strings/CString.h"
#include "text/times/TimeManager.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDString.h"
#include <cmath>
#include <deque>
#include <gtest/gtest.h>

namespace {

// Values with their types, in the form in which a program passes them.
class Values {
public:
    // Copies only the bytes of the value, so what a path or handle refers to must outlive the call
    // and stays with its owner. Sixteen bytes are enough for a complex number of two doubles.
    template <class T> Values& Add(const TDR& type, const T& value)
    {
        uint32_t index = 0;
        EXPECT_EQ(m_types.AddEntry({type, 0}, &index), kNoErr);
        static_assert(sizeof value <= 16);
        memcpy(m_data.emplace_back().bytes, &value, sizeof value);
        m_records.push_back({int32_t(index), m_data.back().bytes});
        return *this;
    }
    Values& operator<<(int32_t value) { return Add(GetiL(), value); }
    Values& operator<<(double value) { return Add(GetfD(), value); }
    Values& operator<<(bool value) { return Add(GetBoolTD(), value); }
    // The datum holds just the handle. The text itself is kept in m_texts for as long as the
    // Values object lives.
    Values& operator<<(const char* text) { return Add(TDRString(""), m_texts.emplace_back(text).h); }

    MgErr Print(std::string_view format, LText* text, int32_t* failIndex = nullptr)
    {
        const LText given(format);
        return DoStrPrintfNode(given.h, nullptr, &text->h, int32_t(m_records.size()), failIndex, m_records.data(), &m_types);
    }
    std::string operator()(std::string_view format)
    {
        LText text;
        EXPECT_EQ(Print(format, &text), kNoErr) << format;
        return text.Str();
    }
    DSTM& Types() { return m_types; }
    const std::vector<ArgumentRecord>& Records() const { return m_records; }

private:
    struct alignas(8) Datum { uint8_t bytes[16]; };
    DSTM m_types;
    // The records point into these elements. A deque leaves its elements in place when it grows at
    // the end, whereas a vector would move them and leave earlier records dangling.
    std::deque<Datum> m_data;
    std::deque<LText> m_texts;
    std::vector<ArgumentRecord> m_records;
};

TDR SpeedType()
{
    TDWUnits units;
    // Each pair is a base unit and its exponent. This type prints as "s^-1 m", so 10 of it are 36
    // km/h.
    units << std::pair(3, 1) << std::pair(2, -1);
    TDWFloat64 type;
    type.SetUnits(TDRUnits(units));
    return TDRFloat64(type);
}

TDR LengthType()
{
    TDWUnits units;
    units << std::pair(3, 1);
    TDWFloat64 type;
    type.SetUnits(TDRUnits(units));
    return TDRFloat64(type);
}

TDR ColorType() { return TDRUInt16(TDREnum(TDWEnum() << "red" << "green"), nullptr); }

}  // namespace

TEST(FormatNode, PrintsNumbers)
{
    const struct {
        const char* format;
        int32_t value;
        const char* text;
    } integers[] = {
        {"%-5d|", 42, "42   |"}, {"%05d", -42, "-0042"}, {"%+d", 7, "+7"},  {"%+05d", 7, "+0007"}, {"%-+5d|", 7, "+7   |"}, {"%5d", -42, "  -42"},
        {"%x", 255, "FF"},       {"%b", 5, "101"},       {"%o", 15, "17"},  {"%u", -1, "4294967295"}, {"%.2f", 3, "3.00"},  {"%Ld", 1, "1"},
    };
    for (const auto& c : integers)
        EXPECT_EQ((Values() << c.value)(c.format), c.text) << c.format;
    // With %_3f the digits count from the first significant one: 123456 gives 123000, and 9.996
    // carries over to 10.0, still three digits. %^ keeps the exponent a multiple of three, so
    // 12345 becomes 12.3E+3, and %# drops trailing zeros.
    const struct {
        const char* format;
        double value;
        const char* text;
    } reals[] = {
        {"%5.2f", 3.14159, " 3.14"},   {"%f", 1.5, "1.500000"},      {"%g", 1.5, "1.500000"},       {"%g", 1.5e-7, "1.500000E-7"}, {"%e", 1500, "1.500000E+3"},
        {"%^.1e", 12345, "12.3E+3"},   {"%.1p", 12345, "12.3k"},     {"%#g", 1.5, "1.5"},           {"%#f", 3, "3"},               {"%_3f", 123456, "123000"},
        {"%_3f", 1.23456, "1.23"},     {"%_3f", 9.996, "10.0"},      {"%_3e", 1234, "1.23E+3"},     {"%^_2e", 123456, "120E+3"},   {"%_3f", -0.00123456, "-0.00123"},
        {"%d", 2.5, "2"},           {"%f", HUGE_VAL, "Inf"},       {"%_3f", -HUGE_VAL, "-Inf"},   {"%#.3p", 1500, "1.5k"},
    };
    for (const auto& c : reals)
        EXPECT_EQ((Values() << c.value)(c.format), c.text) << c.format;
    // "%,;" makes the comma the decimal point for what follows and "%;" ends that, so only the
    // first number shows a comma.
    EXPECT_EQ((Values() << 1.5 << 2.5)("%,;%.2f %;%.1f"), "1,50 2.5");
    const double z[] = {1.5, -2};
    // A complex number is one argument. The format applies to both its parts.
    EXPECT_EQ(Values().Add(GetcD(), z)("%.1f"), "1.5 -2.0 i");
    EXPECT_EQ(Values().Add(GetcD(), z)("%#f"), "1.5 -2 i");
}

TEST(FormatNode, PrintsTexts)
{
    EXPECT_EQ((Values() << "abcdef")("%.3s|%%"), "abc|%");
    EXPECT_EQ((Values() << "abc")("%+s"), "+abc");
    // For texts the 0 flag pads with spaces, and a leading '-' is not taken for a sign. The node
    // itself resolves the escapes: \41 is the hexadecimal code of 'A'.
    EXPECT_EQ((Values() << "-bc")("%05s\\t\\41"), "  -bc\tA");
    EXPECT_EQ((Values() << true << false << true)("%s %[a] %d"), "TRUE FALSE 1");
    // 9 lies beyond the two names and shows the last one, "green".
    EXPECT_EQ(Values().Add(ColorType(), uint16_t(1)).Add(ColorType(), uint16_t(9)).Add(ColorType(), uint16_t(1))("%s %s %d"), "green green 1");
    EXPECT_EQ((Values() << 1 << 2)("%2$d %1$d"), "2 1");
    // An empty format prints each value in the default form of its type, followed by a space.
    EXPECT_EQ((Values() << 5 << 1.5 << "ab")(""), "5 1.500000 ab ");
    ASSERT_EQ(PathRef::Init(), kNoErr);
    Path path = nullptr;
    ASSERT_EQ(FTextToPath("/c/data", 7, &path), kNoErr);
    EXPECT_EQ(Values().Add(TDRPath(""), path)("%-9s|"), "/c/data  |");
    // A null path prints as an empty text, here padded to three spaces.
    EXPECT_EQ(Values().Add(TDRPath(""), Path())("%3s|"), "   |");
    (void)FDestroyPath(&path);
}

TEST(FormatNode, PrintsTimes)
{
    TimeMgrInit();
    // These are 36524.5 days of 86400 seconds, which is noon on the last day of 2003 when counted
    // from the start of 1904.
    const ATime128 noon = ATime128::FromParts(3'155'716'800, 0);
    EXPECT_EQ(Values().Add(GetATime128TD(), noon)("%<%Y-%m>T"), "2003-12");
    // The width counts for the whole formatted time, so the four digits of the year get five
    // spaces.
    EXPECT_EQ((Values() << 3'155'716'800.)("%9<%Y>T"), "     2003");
    EXPECT_EQ((Values() << 3661.5)("%<%H:%M:%S%1u>t"), "01:01:01.5");
    EXPECT_EQ((Values() << 61)("%t"), "01:01.000");
    EXPECT_EQ((Values() << HUGE_VAL)("%T"), "Inf");
}

TEST(FormatNode, ConvertsUnits)
{
    const auto speed = [](const char* format) { return Values().Add(SpeedType(), 10.)(format); };
    EXPECT_EQ(speed("%.1f"), "10.0 s^-1 m");
    EXPECT_EQ(speed("%.1{km/h}f"), "36.0 km/h");
    // A unit of another kind converts nothing: the number stays 10.0 and the unit is shown behind
    // a question mark.
    EXPECT_EQ(speed("%.1{kg}f"), "10.0 ?kg");
    EXPECT_EQ(speed("%{km/h}d"), "36");
    const auto length = [](const char* format, double value) { return Values().Add(LengthType(), value)(format); };
    // With %p the size of the value chooses the prefix, not the one in the braces: 15 stays in m
    // although km was given.
    EXPECT_EQ(length("%.1{km}p", 15), "15.0 m");
    EXPECT_EQ(length("%.1{km}p", 1500), "1.5 km");
    EXPECT_EQ(length("%^.1{m}e", 1.5e7), "15.0 Mm");
}

TEST(FormatNode, RefusesBadFormats)
{
    const struct {
        std::string format;
        // The err column holds the code without its sign, except 2, which is returned as it is.
        // fail is the argument at fault counted from 1, or 0 where no single argument is named, as
        // when there are too few or too many conversions for the two values.
        int32_t err, fail;
    } cases[] = {
        {"%d", 83, 0},   {"%d %s %d", 84, 0}, {"%d %k", 82, 2},      {"%s %s", 81, 1},    {"%d %d", 81, 2}, {"%d %", 83, 0}, {"%d %5", 82, 2},
        {"%3$d", 84, 0}, {"%99999999999$d", 84, 0}, {"%{m}d %s", 81, 1}, {"%d %T", 81, 2}, {"%0$d", 82, 1}, {"%d %[", 0, 0}, {"%d %<", 82, 2},
        {"%999999999999d %s", 2, 0}, {"%d %2147483647s", 2, 0}, {"%99999999d %s", 2, 0},
    };
    for (const auto& c : cases) {
        Values values;
        // The old content shows that a failed call empties the text instead of leaving it.
        LText text("old");
        int32_t fail = -1;
        const int32_t err = (values << 1 << "a").Print(c.format, &text, &fail);
        EXPECT_EQ(err, c.err == 2 ? 2 : -c.err) << c.format;
        EXPECT_EQ(fail, c.fail) << c.format;
        EXPECT_EQ(text.Str().empty(), c.err != 0) << c.format;
    }
    const double z[2] = {};
    LText text;
    int32_t fail;
    EXPECT_EQ(Values().Add(GetcD(), z).Print("%t", &text, &fail), -81);
    EXPECT_NE(Values().Add(GetATime128TD(), z).Print("%<%99999999u>T", &text, &fail), kNoErr);
    // The next two calls leave two debug lines between them. They are taken before the last call,
    // which is therefore not counted.
    DebugLines lines;
    EXPECT_EQ(Values().Add(GetErrorIOCTD(), 0).Print("", &text, &fail), -81);
    EXPECT_EQ(DoStrPrintfNode(nullptr, nullptr, nullptr, 0, nullptr, nullptr, nullptr), kArgErr);
    EXPECT_EQ(lines.Take().size(), 2u);
    const ArgumentRecord record = {77, nullptr};
    EXPECT_EQ(DoStrPrintfNode(nullptr, nullptr, &text.h, 1, &fail, &record, nullptr), -81);
}

TEST(FormatNode, AppendsToTheInitialText)
{
    Values values;
    values << 5;
    LText text("x=");
    const LText format("%d");
    // The same handle is the initial text and the destination, so the node must not clear it
    // before reading it.
    EXPECT_EQ(DoStrPrintfNode(format.h, text.h, &text.h, 1, nullptr, values.Records().data(), &values.Types()), kNoErr);
    EXPECT_EQ(text.Str(), "x=5");
}

// A log may grow value by value. It must not be copied each time, as there may be no memory for a second copy.
TEST(FormatNode, AddsToALongTextInItsPlace)
{
    // Static, so that the lambda of the allocation hook can write it without a capture.
    static size_t largest;
    constexpr int32_t kLength = 100'000;
    Values values;
    values << 5;
    LText text(std::string(kLength, 'x'));
    const LText format("%d");
    const ArgumentRecord& record = values.Records()[0];
    const auto print = [&] { return DoStrPrintfNode(format.h, text.h, &text.h, 1, nullptr, &record, &values.Types()); };
    const auto concat = [&] { return FormatConcat((*text.h)->cnt, (*text.h)->str, &values.Types(), record.type, record.datum, 2, (*format.h)->str, &text.h); };
    ASSERT_EQ(print(), kNoErr);  // also makes room for more
    largest = 0;
    // The hook only notes the largest request and returns false, so no allocation is refused.
    gAllocRefuseProc = [](size_t size) { return largest = std::max(largest, size), false; };
    EXPECT_EQ(print(), kNoErr);
    EXPECT_EQ(concat(), kNoErr);
    // The hook is global and must be gone before other code allocates.
    gAllocRefuseProc = nullptr;
    EXPECT_LT(largest, size_t(kLength));
    // Three fives: one from the print before measuring, one from the measured print and one from
    // concat.
    EXPECT_EQ(text.Str(), std::string(kLength, 'x') + "555");
}

// A parsed format is kept for the next call.
TEST(FormatNode, SeesThatAFormatHasChanged)
{
    Values values;
    values << 10.5;
    // Two conversions for one value give error -84. Cutting the count to 7 leaves "a\t%f%%", and
    // index 4 is the letter of the first conversion. Both edits keep the same handle, so comparing
    // handles alone would bring back the stale parsed format.
    const LText format("a\\t%f%%|%f");
    LText text;
    const auto print = [&] {
        const MgErr err = DoStrPrintfNode(format.h, nullptr, &text.h, 1, nullptr, values.Records().data(), &values.Types());
        return err ? "error " + std::to_string(err) : text.Str();
    };
    EXPECT_EQ(print(), "error -84");
    (*format.h)->cnt = 7;
    EXPECT_EQ(print(), "a\t10.500000%");
    (*format.h)->str[4] = 'e';
    EXPECT_EQ(print(), "a\t1.050000E+1%");
    SetDecimalPoint(',');
    EXPECT_EQ(print(), "a\t1,050000E+1%");
    // The decimal point is global. Restoring it also protects the tests that run afterwards.
    SetDecimalPoint('.');
    EXPECT_EQ(print(), "a\t1.050000E+1%");
}

TEST(FormatConcat, PrintsOneValue)
{
    Values values;
    values << 5 << "ab" << 2.5;
    const struct {
        int32_t index;
        std::string format, text;
    } cases[] = {{0, "%d and %d", "x5 and %d"}, {1, "", "xab"}, {2, "", "x2.500000"}, {1, "%d", "xab"}, {0, "none", "xnone"}, {0, "%k", "x5.000000"}, {0, "%9$d", "x5"}};
    // Only the first conversion is used and a second one stays as plain text. Unlike
    // DoStrPrintfNode, FormatConcat still succeeds with an unknown %k, and it ignores the argument
    // number in %9$d.
    for (const auto& c : cases) {
        LText text("x");
        const ArgumentRecord& record = values.Records()[size_t(c.index)];
        EXPECT_EQ(FormatConcat(1, (*text.h)->str, &values.Types(), record.type, record.datum, int32_t(c.format.size()),
                               reinterpret_cast<const uint8_t*>(c.format.data()), &text.h),
                  kNoErr);
        EXPECT_EQ(text.Str(), c.text) << c.format;
    }
}

TEST(FormatConcat, ShowsNothingForAbsentValues)
{
    DSTM types;
    for (const TDR& type : {GetfD(), GetcD(), GetiL()}) {
        uint32_t index = 0;
        ASSERT_EQ(types.AddEntry({type, 0}, &index), kNoErr);
        for (const std::string_view format : {"%g", "%f", "%e", "%_3g", "%#f", "%p", "%d"}) {
            LText text;
            // The null is the datum. The call must succeed and keep the "x" in front, while the
            // text behind it is left open.
            EXPECT_EQ(FormatConcat(1, reinterpret_cast<const uint8_t*>("x"), &types, int32_t(index), nullptr, int32_t(format.size()),
                                   reinterpret_cast<const uint8_t*>(format.data()), &text.h),
                      kNoErr);
            EXPECT_EQ(text.Str().substr(0, 1), "x") << format;
        }
    }
}
