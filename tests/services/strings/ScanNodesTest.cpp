/*
 * Reads values from texts with DoStrScanfNode and FormatStrip and compares them with what is
 * expected. Outputs takes the part of a calling program: from one letter for each output it makes
 * the type table, the data and the records that the calls need, and releases the data at the end.
 * Its Scan runs the node and keeps the rest of the text, the end offset and the number of the
 * failed output, and Values prints all data as one text. In these tests, -85 means that the text
 * did not fit and -84 that the format did not suit the outputs.
 */
#include "services/strings/FormatNodes.h"
#include "services/strings/ValueScanner.h"
#include "support/Texts.h"
#include "text/strings/LString.h"
#include "text/times/TimeManager.h"
#include "text/times/TimeZone.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/DataPtr.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDString.h"
#include <cmath>
#include <cstring>
#include <deque>
#include <gtest/gtest.h>

namespace {

// "on" is the beginning of "online", so the tests show which item is taken. "%s" reads the longer
// one as 2, while "%[on]" stops behind "on" and gives 1.
TDR ItemsType() { return TDRUInt8(TDREnum(TDWEnum() << "off" << "on" << "online"), nullptr); }

// The outputs of a node, one letter each: d I32, q I64, f DBL, s string, b boolean, e enum, p path, T time, c complex.
class Outputs {
public:
    explicit Outputs(std::string_view kinds)
    {
        for (const char kind : kinds) {
            uint32_t index = 0;
            const TDR& type = m_own.emplace_back(TypeOf(kind));
            EXPECT_EQ(m_types.AddEntry({type, 0}, &index), kNoErr);
            // Strings and paths hold handles and have to start as null. The other types start with
            // arbitrary bytes, so that a value that the scan forgot to set is noticed.
            memset(m_data.emplace_back().bytes, kind == 's' || kind == 'p' ? 0 : 0x11, 16);
            // The record points into m_data, whose elements therefore must not move when more
            // outputs are added.
            m_records.push_back({int32_t(index), m_data.back().bytes});
        }
    }
    ~Outputs()
    {
        // The types and the records were added together, so the same index gives the type that is
        // needed to release a datum.
        for (size_t i = 0; i < m_records.size(); i++)
            JQDataPtr(m_own[i], m_records[i].datum).Deflate();
    }

    // May be called several times on the same outputs. The data, rest, past and fail then still
    // hold the results of the last call, which the next one has to replace.
    MgErr Scan(std::string_view format, std::string_view text, const void* const* defaults = nullptr, int32_t offset = 0)
    {
        const LText given(format), input(text);
        return DoStrScanfNode(given.h, input.h, &rest.h, offset, &past, int32_t(m_records.size()), &fail, defaults, m_records.data(), &m_types);
    }
    // Joins the values with "|", so that a single comparison covers all outputs of a case.
    std::string Values() const
    {
        std::string all;
        for (size_t i = 0; i < m_records.size(); i++)
            all += (i ? "|" : "") + ValueOf(JQDataPtr(m_own[i], m_records[i].datum));
        return all;
    }
    const ArgumentRecord* Records() const { return m_records.data(); }
    DSTM& Types() { return m_types; }

    LText rest;
    int32_t past = -1, fail = -1;

private:
    static TDR TypeOf(char kind)
    {
        switch (kind) {
        case 'd': return GetiL();
        case 'q': return GetiQ();
        case 'f': return GetfD();
        case 'b': return GetBoolTD();
        case 'e': return ItemsType();
        case 'p': return TDRPath("");
        case 'T': return GetATime128TD();
        case 'c': return GetcD();
        // Each letter not listed above gives a string, "s" among them.
        default: return TDRString("");
        }
    }
    static std::string ValueOf(const JQDataPtr& value)
    {
        if (value.GetTD().IsString()) {
            const LStrHandle h = *static_cast<LStrHandle*>(value.GetData());
            return std::string(LHStrBuf(h), LHStrBuf(h) + LHStrLen(h));
        }
        if (value.GetTD().IsPath())
            return (*static_cast<Path*>(value.GetData()))->ToString(PathRef::kStringUnix);
        char text[64];
        if (value.GetTD().IsBool())
            return *static_cast<uint8_t*>(value.GetData()) ? "T" : "F";
        // A complex number is printed as its two parts with a semicolon between them. Everything
        // else becomes a double with ten digits: an enum gives its index, a time stamp its
        // seconds, and the smallest I64 "-9.223372037e+18".
        if (value.GetTD().IsComplex()) {
            const double* const z = static_cast<double*>(value.GetData());
            snprintf(text, sizeof text, "%g;%g", z[0], z[1]);
        } else
            snprintf(text, sizeof text, "%.10g", value.GetDatumAsDouble());
        return text;
    }

    struct alignas(8) Datum { uint8_t bytes[16]; };
    DSTM m_types;
    // A deque keeps its elements in place when it grows at the end. With a vector, the pointers in
    // m_records would be lost with the next output.
    std::deque<TDR> m_own;
    std::deque<Datum> m_data;
    std::vector<ArgumentRecord> m_records;
};

}  // namespace

TEST(ScanNode, ReadsValues)
{
    const struct {
        // Without values, the case has to fail because its format does not suit the outputs:
        // "%2$d" asks for a second output where there is only one.
        const char *kinds, *format, *text, *values, *rest;
    } cases[] = {
        {"dd", "%d %d", "12 34x", "12|34", "x"},
        {"dd", "%d%d", " 12\r\n-34", "12|-34", ""},
        {"s", "%s", "  hello world", "hello", " world"},
        {"s", "%[a-z]", "abc123", "abc", "123"},
        {"ss", "%[^,],%s", "x y,z", "x y|z", ""},
        {"ss", "%[]a]%[^]]", "a]b]", "a]|b", "]"},
        {"s", "%3s", "abcdef", "abc", "def"},
        {"ddd", "%x%%%b %o", "ff%101 17", "255|5|15", ""},
        {"q", "%d", "-9223372036854775807x", "-9.223372037e+18", "x"},
        {"f", "%,;%f", "1,5", "1.5", ""},
        {"ff", "%p %f", "1.5k 2k", "1500|2", "k"},
        {"bbb", "%s %s %s", "yes On t", "T|T|T", ""},
        {"bb", "%s %d", "FALSE 7", "F|T", ""},
        {"ee", "%s %d", "online 1", "2|1", ""},
        {"e", "%d", "99", "2", ""},
        {"e", "%[on]", "online", "1", "line"},
        {"c", "%f", "1.5 - 2i;", "1.5;-2", ";"},
        {"d", "a\\tb%d", "a\tb5", "5", ""},
        {"d", "%3d", "12345", "123", "45"},
        {"d", "%2$d", "5", nullptr, nullptr},
        {"d", "%d  ", "5", "5", ""},
        {"ds", "", "5 word", "5|word", ""},
    };
    // In "ff%101 17", "%x" reads 255, "%%" takes the percent sign, "%b" reads 101 as 5, and "%o"
    // reads 17 as 15. "%,;" makes the comma the decimal point for the items behind it. "%p"
    // understands the k in "1.5k" as thousand, whereas "%f" leaves it in the rest. An empty format
    // reads each output in the way that is usual for its type.
    for (const auto& c : cases) {
        Outputs outputs(c.kinds);
        if (!c.values) {
            EXPECT_EQ(outputs.Scan(c.format, c.text), -84);
            continue;
        }
        EXPECT_EQ(outputs.Scan(c.format, c.text), kNoErr) << c.format << " " << c.text;
        EXPECT_EQ(outputs.Values(), c.values) << c.format << " " << c.text;
        EXPECT_EQ(outputs.rest.Str(), c.rest) << c.format << " " << c.text;
        EXPECT_EQ(outputs.fail, 0);
    }
}

TEST(ScanNode, GivesDefaultsForWhatIsMissing)
{
    const int32_t seven = 7;
    const void* const none[3] = {};
    // One pointer for each output, in the same order. A null pointer, as in none, means that the
    // output has no default.
    const void* const sevens[3] = {&seven, &seven, &seven};
    const struct {
        const char *kinds, *format, *text;
        const void* const* defaults;
        // Outputs are counted from 1, and this is the first one that could not be read.
        int32_t fail;
        const char *values, *rest;
    } cases[] = {
        {"dd", "%d %d", "12", none, 2, "12|0", ""},
        {"dd", "%d %d", "12", sevens, 2, "12|7", ""},
        {"dd", "%d%d", "12  ", none, 2, "12|0", "  "},
        {"d", "%d", "abc", none, 1, "0", "abc"},
        {"d", "%d", "abc", sevens, 1, "7", "abc"},
        {"dd", "%d %d", "abc", sevens, 1, "7|7", "abc"},
        {"d", "x%d", "abc", none, 1, "0", "abc"},
        {"b", "%s", "maybe", none, 1, "F", "maybe"},
        {"e", "%s", "ONLINE", none, 1, "0", "ONLINE"},
        {"s", "%[0-9]", "abc", none, 1, "", "abc"},
        {"s", "%s", "   ", none, 1, "", "   "},
        {"d", "%d", "", none, 1, "0", ""},
    };
    // Once an item fails, all later outputs get their defaults too: "abc" for "%d %d" gives "7|7"
    // with fail 1. Without a default they become zero, false or empty. The rest begins behind the
    // last value that was read, so even the spaces after "12" are still in it.
    for (const auto& c : cases) {
        Outputs outputs(c.kinds);
        EXPECT_EQ(outputs.Scan(c.format, c.text, c.defaults), -85) << c.format << " " << c.text;
        EXPECT_EQ(outputs.fail, c.fail) << c.format << " " << c.text;
        EXPECT_EQ(outputs.Values(), c.values) << c.format << " " << c.text;
        EXPECT_EQ(outputs.rest.Str(), c.rest) << c.format << " " << c.text;
    }
    // The first call fills all three outputs, and the second one fails at the number in the
    // middle. The old 2 and the word "three" have to go.
    Outputs again("dds");
    EXPECT_EQ(again.Scan("%d %d %s", "1 2 three"), kNoErr);
    EXPECT_EQ(again.Scan("%d %d %s", "12"), -85);
    EXPECT_EQ(again.Values(), "12|0|") << "nothing stays of the last call";
    Outputs one("b");
    EXPECT_EQ(one.Scan("%s", "n", none), kNoErr);
    EXPECT_EQ(one.Values(), "F");
}

TEST(ScanNode, StartsAtTheOffset)
{
    // The first number is the offset to start at, the second the offset behind the value. Both
    // count from the start of the text, so past is 6 in either case.
    const std::pair<int32_t, int32_t> cases[] = {{3, 6}, {5, 6}};
    for (const auto& [offset, past] : cases) {
        Outputs outputs("d");
        EXPECT_EQ(outputs.Scan("%d", "abc123", nullptr, offset), kNoErr);
        EXPECT_EQ(outputs.Values(), offset == 3 ? "123" : "3");
        EXPECT_EQ(outputs.past, past);
    }
    Outputs outputs("d");
    // An offset before the text is accepted and the number is still read. One beyond it leaves
    // nothing to read, and past then is 1, the length of the text.
    EXPECT_EQ(outputs.Scan("%d", "1", nullptr, -9), kNoErr);
    EXPECT_EQ(outputs.Scan("%d", "1", nullptr, 99), -85);
    EXPECT_EQ(outputs.past, 1);
    // Two items for a single output. The format is refused before anything is read, so the rest is
    // the whole text.
    EXPECT_EQ(outputs.Scan("%d %d", "1"), -84);
    EXPECT_EQ(outputs.rest.Str(), "1");
    EXPECT_EQ(DoStrScanfNode(nullptr, nullptr, nullptr, 0, nullptr, 0, nullptr, nullptr, nullptr, nullptr), -1);
}

TEST(ScanNode, ReadsPathsAndTimes)
{
    // The expected seconds hold for UTC only, so the time zone is set for the duration of the
    // test.
    const TimeZone zone(kUTC);
    ASSERT_EQ(PathRef::Init(), kNoErr);
    TimeMgrInit();
    Outputs outputs("pTff");
    EXPECT_EQ(outputs.Scan("%s %<%Y-%m-%d %H:%M:%S>T %<%H:%M>t %T", "/c/data 2003-12-31 12:00:00 02:30 nan"), kNoErr);
    // From the start of 1904 to the last day of 2003 there are 36524 days. With 12 hours more,
    // this makes 3155716800 seconds. "%<%H:%M>t" reads a duration, so 02:30 is 2 * 3600 + 30 * 60
    // = 9000.
    EXPECT_EQ(outputs.Values(), "/c/data|3155716800|9000|nan");
    Outputs bad("T");
    // A time that cannot be read gives -1 and not the -85 of other values. The output is set to
    // zero all the same.
    EXPECT_EQ(bad.Scan("%<%H:%M>T", "noon"), -1);
    EXPECT_EQ(bad.fail, 1);
    EXPECT_EQ(bad.Values(), "0");
}

TEST(ScanNode, ReadsOnBehindZones)
{
    const TimeZone zone(kUTC);
    TimeMgrInit();
    // A name, an offset and signs without meaning all give the same time, so the zone is passed
    // over and not applied. What counts is that "%d" finds the 5 behind it.
    for (const char* text : {"2003-12-31 12:00 CET 5 x", "2003-12-31 12:00 +0330 5 x", "2003-12-31 12:00 ### 5 x"}) {
        Outputs outputs("Td");
        EXPECT_EQ(outputs.Scan("%<%Y-%m-%d %H:%M %Z>T %d", text), kNoErr) << text;
        EXPECT_EQ(outputs.Values(), "3155716800|5") << text;
        EXPECT_EQ(outputs.rest.Str(), " x") << text;
    }
}

TEST(ScanNode, ReadsTimesWithoutTheirDate)
{
    const TimeZone zone(kBerlin);
    TimeMgrInit();
    const struct {
        const char *format, *text, *fields;
    } cases[] = {
        {"%<%H:%M>T", "12:30", "12:30:00"}, {"%<%I:%M:%S %p>T", "07:05:09 PM", "19:05:09"}, {"%<%d %b>T", "17 Mar", "17 Mar 00:00"},
        {"%<%B>T", "July", "01 Jul 00:00"}, {"%<%Y>T", "1999", "01 Jan 00:00"},
    };
    for (const auto& c : cases) {
        Outputs outputs("T");
        EXPECT_EQ(outputs.Scan(c.format, c.text), kNoErr) << c.text;
        const auto& time = *static_cast<const ATime128*>(outputs.Records()->datum);
        // Tells the two kinds of cases apart by the length of the expected text: "12:30:00" has 8
        // characters, "17 Mar 00:00" has 12.
        const bool isTimeOfDay = strlen(c.fields) == 8;
        tm fields{};
        char text[32];
        EXPECT_EQ(ATime128ToTm(time, &fields, nullptr, 0), 0) << c.text;
        // The year is not compared for dates. Parts that the text does not give are the first day,
        // the first month and midnight, so "July" becomes "01 Jul 00:00".
        strftime(text, sizeof text, isTimeOfDay ? "%H:%M:%S" : "%d %b %H:%M", &fields);
        EXPECT_STREQ(text, c.fields);
        ATime128 now;
        GetCurrentATime128(&now);
        // Two days leave room for the time of day and for a midnight that passes during the test.
        EXPECT_TRUE(!isTimeOfDay || std::abs(double(now - time)) < 2 * 86400) << c.text;  // the date is today's
    }
}

// A time stamp that was never set is printed like this.
TEST(ScanNode, ReadsTimeStampsThatNobodyHasSet)
{
    TimeMgrInit();
    Outputs outputs("Td");
    // The letters stand where the date would be. The whole of it has to be taken as the time zero,
    // or "%d" would not get to the 5.
    EXPECT_EQ(outputs.Scan("%T %d", "00:00:00.000 MM/DD/YYYY 5"), kNoErr);
    EXPECT_EQ(outputs.Values(), "0|5");
}

// A program may use the same handle for the text and for an output.
TEST(ScanNode, ReadsIntoItsOwnText)
{
    Outputs outputs("sd");
    // A reference to the handle within the first output, so the input and the string to be written
    // are one and the same.
    LStrHandle& text = *static_cast<LStrHandle*>(outputs.Records()[0].datum);
    ASSERT_EQ(CToLHStr("word 5 rest", &text), kNoErr);
    const LText format("%s %d");
    // Calls the node itself, because Scan would make a copy of the text. The 5 and the rest are
    // still needed when "word" is stored, so the output may not overwrite them too early.
    EXPECT_EQ(DoStrScanfNode(format.h, text, &outputs.rest.h, 0, nullptr, 2, nullptr, nullptr, outputs.Records(), &outputs.Types()), kNoErr);
    EXPECT_EQ(outputs.Values(), "word|5");
    EXPECT_EQ(outputs.rest.Str(), " rest");
}

// Reads one value and returns kNoErr even if there is none, in which case the output gets the
// default or zero. Only the first item of the format is read as a value: the second "%d" in
// "%d,%d" is plain text and matches "%d" in the input. A format without any item, such as "ab",
// still takes its text off and leaves "c" of "abc".
TEST(FormatStrip, TakesOneValueOff)
{
    const int32_t seven = 7;
    const struct {
        const char *kinds, *format, *text, *value, *rest;
        const void* byDefault = nullptr;
    } cases[] = {
        {"d", "%d", "12 34", "12", " 34"}, {"s", "", "all of it", "all of it", ""}, {"f", "", "1.5 x", "1.5", " x"}, {"d", "%d,%d", "1,%d!", "1", "!"},
        {"d", "%d", "x", "7", "x", &seven}, {"d", "a%d", "b5", "0", "b5"},            {"d", "ab", "abc", "7", "c", &seven}, {"d", "%[a]", "a", "0", "a"},
    };
    for (const auto& c : cases) {
        Outputs outputs(c.kinds);
        LText rest;
        const std::string text = c.text, format = c.format;
        EXPECT_EQ(FormatStrip(int32_t(text.size()), reinterpret_cast<const uint8_t*>(text.data()), &outputs.Types(),
                              outputs.Records()->type, c.byDefault, outputs.Records()->datum, int32_t(format.size()),
                              reinterpret_cast<const uint8_t*>(format.data()), &rest.h, 0),
                  kNoErr);
        EXPECT_EQ(outputs.Values(), c.value) << format << " " << text;
        EXPECT_EQ(rest.Str(), c.rest) << format << " " << text;
    }
}

TEST(FormatStrip, ReadsIntoItsOwnText)
{
    Outputs outputs("s");
    LStrHandle& text = *static_cast<LStrHandle*>(outputs.Records()->datum);
    ASSERT_EQ(CToLHStr("word and rest", &text), kNoErr);
    LText rest;
    // The text pointer leads into the same handle that receives the value, so the rest has to be
    // kept before the handle is changed. The 5 is the length of the format.
    EXPECT_EQ(FormatStrip(LHStrLen(text), LHStrBuf(text), &outputs.Types(), outputs.Records()->type, nullptr, &text, 5,
                          reinterpret_cast<const uint8_t*>("%[^ ]"), &rest.h, 0),
              kNoErr);
    EXPECT_EQ(outputs.Values(), "word");
    EXPECT_EQ(rest.Str(), " and rest");
}

// The enum has the items 0 to 2, so -1 becomes 0 and 300 becomes 2. Cut to its 8 bits, 300 would
// be 44. The limits also hold when the number is read by a format for reals.
TEST(ScanNode, PinsItemsAtBothEnds)
{
    for (const char* format : {"%d", "%f", "%g"}) {
        Outputs outputs("ee");
        EXPECT_EQ(outputs.Scan(std::string(format) + format, "-1 300"), kNoErr);
        EXPECT_EQ(outputs.Values(), "0|2") << format;
    }
}
