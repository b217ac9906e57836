/*
 * Checks two ways of turning typed data into text. One is a shared printer that must keep within a
 * budget of characters; the fixture creates it before each test and disposes of it afterwards. Its
 * tests raise the budget step by step and note where the text changes. The other is a function
 * that appends to a string; its tests build data from hex digits and compare the whole text, or
 * count characters when the array is large.
 */
#include "data/print/TDPrint.h"
#include "data/print/DataAsText.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/DataCopy.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDSubArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/refnums/TDSimpleRefnum.h"
#include "types/kinds/refnums/TDUDClassInst.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/texts/TDSubString.h"
#include <algorithm>

namespace {
class TDPrintTest : public testing::Test {
protected:
    void SetUp() override
    {
        // The creation must succeed before the instance is used below. A fatal failure here also
        // keeps the test body from running.
        ASSERT_EQ(TDP::TDPrint::CreateSingletonInstance(), kNoErr);
        TDP::TDPrint::GetSingletonInstance()->SetUnknownTDRHandler(JQVariantStyleUnknownTDRHandler);
        // Both pairs are seen in the tests: a boolean by itself prints as TRUE, and the elements
        // of a boolean array as T and F.
        TDP::TDPrint::GetSingletonInstance()->SetBooleanTexts({"TRUE", "FALSE", "T", "F"});
    }
    void TearDown() override { EXPECT_EQ(TDP::TDPrint::DisposeSingletonInstance(), kNoErr); }

    static std::string Printed(const TDR& type, const void* data, uint32_t budget = 1000)
    {
        // The old content shows that the call replaces the text and does not append to it.
        std::string text = "old";
        EXPECT_EQ(TDP::TDPrint::GetSingletonInstance()->ConvertToString(type, data, &text, budget), kNoErr);
        EXPECT_LE(text.size(), budget);
        return text;
    }
    // Returns each different text, with the smallest budget that gives it.
    static std::string Ladder(const TDR& type, const char* digits)
    {
        TestDatum datum(type, digits);
        std::string ladder, last;
        // As last starts empty, budgets that give no text add no line. A ladder that begins with
        // "5: " therefore says that budgets 0 to 4 print nothing.
        for (uint32_t budget = 0; budget < 60; budget++)
            if (const std::string text = Printed(type, datum.Data(), budget); text != last) {
                ladder += std::to_string(budget) + ": " + text + "\n";
                last = text;
            }
        return ladder;
    }
    const AlignedTypes m_types;
};
}

TEST_F(TDPrintTest, ArraysShowTheirFirstElements)
{
    // The digits hold the size 3 and the elements 1, 0x16 and 0x14D, that is 1, 22 and 333. The
    // steps come at 5, 8 and 12, the lengths of the texts themselves. There is no step for "[1,
    // 22, ...]", since it is as long as the full text.
    EXPECT_EQ(Ladder(TDRArray(1, GetiL()), "00000003" "000000010000001600000" "14D"), "5: [...]\n8: [1, ...]\n12: [1, 22, 333]\n");
    EXPECT_EQ(Ladder(TDRArray(1, GetiL()), "00000000"), "5: []\n");
    // Both dimensions print as one flat list. The full text has 12 characters but appears only at
    // 14, which is the length of "[1, 2, 3, ...]".
    EXPECT_EQ(Ladder(TDRArray(2, GetiB()), "00000002" "00000002" "01020304"), "5: [...]\n8: [1, ...]\n11: [1, 2, ...]\n14: [1, 2, 3, 4]\n");
    EXPECT_EQ(Ladder(TDRArray(1, GetBoolTD()), "00000002" "0100"), "5: [...]\n8: [T, F]\n");
}

TEST_F(TDPrintTest, ClustersShowPlacesBeforeNames)
{
    const TDR pair = (TDWCluster("c") << TDWInt32("count") << TDWInt32("flag")).CheckIn();
    // Each element is first shown by its place, and names replace places from the left only when
    // there is room left. The name count raises the length from 16 to 20, and flag raises it to
    // 23.
    EXPECT_EQ(Ladder(pair, "0000000500000006"),
              "5: {...}\n13: {0 => 5, ...}\n16: {0 => 5, 1 => 6}\n20: {count => 5, 1 => 6}\n23: {count => 5, flag => 6}\n");
    const TDR nested = (TDWCluster("c") << TDWArray(1, GetiL(), "a") << TDWInt32("flag")).CheckIn();
    // Every element of the cluster gets its place before the inner array is opened: the array
    // stays "[...]" at 20 and shows its first element at 23.
    EXPECT_EQ(Ladder(nested, "00000002" "00000001" "00000002" "00000006"),
              "5: {...}\n17: {0 => [...], ...}\n20: {0 => [...], 1 => 6}\n23: {0 => [1, ...], 1 => 6}\n26: {a => [1, 2], flag => 6}\n");
}

// However large the array is, only the elements that fit into the text are looked at.
TEST_F(TDPrintTest, PrintsTheStartOfAMillionElements)
{
    const TDR type = TDRArray(1, GetiL());
    TestDatum datum(type);
    ASSERT_EQ(TDRArray(type).SetArraySize(&datum.Handle(), 1'000'000), kNoErr);
    // Written after the resize, because the memory may have moved and must be there before the
    // size promises a million elements.
    datum.Sizes()[0] = 1'000'000;
    // Fills the budget exactly: five times "0, " is 15 characters, and the brackets and dots add
    // 5.
    EXPECT_EQ(Printed(type, datum.Data(), 20), "[0, 0, 0, 0, 0, ...]");
}

TEST_F(TDPrintTest, OtherComponentsPrintTheirRefnums)
{
    TDP::TDPrint& printer = *TDP::TDPrint::GetSingletonInstance();
    const TDR type = TDROccurrenceRefnum(nullptr);
    const uint32_t refnum = 0x1234;
    EXPECT_EQ(Printed(type, &refnum), "00001234");
    EXPECT_EQ(printer.RegisterRefnumNodeCreationFunctor(kRefOccurrence, TDP::MakeBooleanNode), kNoErr);
    // A second functor for the same kind is refused and the first one stays, as the TRUE printed
    // below shows.
    EXPECT_EQ(printer.RegisterRefnumNodeCreationFunctor(kRefOccurrence, TDP::MakeUnknownNode), kArgErr);
    const uint32_t yes = 0x01000000;
    EXPECT_EQ(Printed(type, &yes), "TRUE");
    EXPECT_EQ(printer.UnregisterRefnumNodeCreationFunctor(kRefOccurrence), kNoErr);
    EXPECT_EQ(printer.UnregisterRefnumNodeCreationFunctor(kRefOccurrence), kArgErr);
    printer.ClearUnknownTDRHandler();
    EXPECT_EQ(Printed(type, &refnum), "<??" "?>");
}

static TDR Frequency()
{
    TDWUnits units;
    units << std::pair(2, -1);
    TDWFloat64 type;
    // The unit is what adds "Hz" to the text: the same eight bytes print as plain "1.500E+0" for
    // GetfD.
    type.SetUnits(TDRUnits(units));
    return TDRFloat64(type);
}

struct TextCase {
    const char* name;
    // A function and not a TDR, because the cases are built before a test runs, while types may be
    // made only once AlignedTypes exists in the test body.
    TDR (*type)();
    const char* datum;
    const char* text;
};
class DataAsText : public testing::TestWithParam<TextCase> {};

TEST_P(DataAsText, ShowsEachKind)
{
    const AlignedTypes types;
    const TextCase& c = GetParam();
    const TDR type = c.type();
    TestDatum datum(type, c.datum);
    std::string text;
    EXPECT_EQ(AppendDataAsText(&text, type, datum.Data(), 2), kNoErr);
    EXPECT_EQ(text, c.text);
}

static TDR Pair(const TDR& second) { return (TDWCluster("c") << TDWUInt8("a") << second).CheckIn(); }

// Some forms are easy to misread. The quote inside the text 61 22 62 is not escaped. An array of
// one dimension lists its elements after its size, while one of two dimensions gives just "[1x2]".
// A cluster inside a cluster shrinks to "{...}". The last argument makes the names part of the
// test names, so they must be unique and free of spaces.
INSTANTIATE_TEST_SUITE_P(Kinds, DataAsText, testing::Values(
    TextCase{"Integer", [] { return GetiB(); }, "FE", "-2"},
    TextCase{"Frequency", [] { return Frequency(); }, "3FF8000000000000", "1.500E+0 Hz"},
    TextCase{"Double", [] { return GetfD(); }, "3FF8000000000000", "1.500E+0"},
    TextCase{"Enum", [] { return TDR(TDRUInt8(TDREnum(TDWEnum() << "off" << "on"), "e")); }, "01", "on"},
    TextCase{"Text", [] { return GetStringTD(); }, "00000003" "612262", "\"a\"b\""},
    TextCase{"NoText", [] { return GetStringTD(); }, "00000000", "\"\""},
    TextCase{"Row", [] { return TDR(TDRArray(1, GetuB())); }, "00000003" "010203", "[3]\n(1, 2, 3)"},
    TextCase{"Table", [] { return TDR(TDRArray(2, GetuB())); }, "00000001" "00000002" "0102", "[1x2]\n"},
    TextCase{"Cluster", [] { return Pair(GetStringTD()); }, "05" "00000001" "61", "{5, \"a\"}"},
    TextCase{"Nested", [] { return Pair(Pair(GetuB())); }, "05" "0607", "{5, {...}}"}),
    [](const auto& info) { return info.param.name; });

TEST(DataAsTextOfViews, ShowsWhatTheyLookAt)
{
    const AlignedTypes types;
    std::string text;
    // Both results gather in the same text: NULL for the view without bytes, then "ab" for the
    // view of two of the three bytes.
    for (const SString view : {SString{}, SString{reinterpret_cast<const uint8_t*>("abc"), 2, 1}})
        EXPECT_EQ(AppendDataAsText(&text, GetSubStringTD(), &view, 2), kNoErr);
    EXPECT_EQ(text, "NULL\"ab\"");
}

TEST(DataAsTextOfArrays, LeavesOutTheMiddle)
{
    const AlignedTypes types;
    const TDR type = TDRArray(1, GetuB());
    TestDatum datum(type);
    for (const int32_t size : {1001, 1500}) {
        ASSERT_EQ(TDRArray(type).SetArraySize(&datum.Handle(), size), kNoErr);
        datum.Sizes()[0] = size;
        std::string text;
        EXPECT_EQ(AppendDataAsText(&text, type, datum.Data(), 2), kNoErr);
        // Each element is 0 and prints one '0', and the size 1001 or 1500 in front adds two more.
        // So both arrays show 1001 elements: the smaller one is complete and the larger one leaves
        // out 499.
        EXPECT_EQ(std::ranges::count(text, '0') - (size == 1001 ? 2 : 2), 1001);
        EXPECT_EQ(text.find(" ... \n") != std::string::npos, size == 1500);
    }
}

TEST(DataAsTextOfVariants, ShowsWhatIsInside)
{
    const AlignedTypes types;
    JqVariant inner, outer;
    const int32_t value = 7;
    ASSERT_EQ(inner.SetContents(&value, GetiL()), kNoErr);
    // The datum of a variant type is a pointer to the variant, so calls get the address of such a
    // pointer.
    JqVariant* slot = &inner;
    ASSERT_EQ(outer.SetContents(&slot, GetJqVariantTD()), kNoErr);
    slot = &outer;
    std::string text;
    EXPECT_EQ(AppendDataAsText(&text, GetJqVariantTD(), &slot, 2), kNoErr);
    slot = nullptr;
    EXPECT_EQ(AppendDataAsText(&text, GetJqVariantTD(), &slot, 2), kNoErr);
    // Each variant adds one pair of angle brackets around the 7, and the null pointer adds
    // "<Empty>".
    EXPECT_EQ(text, "<<7>><Empty>");
}

TEST(DataAsTextOfObjects, NamesTheirClass)
{
    const AlignedTypes types;
    const void* const none = nullptr;
    std::string text;
    // The octal \10 is the length 8 that precedes the characters of a PStr. The object is null, so
    // the name can come only from its type.
    EXPECT_EQ(AppendDataAsText(&text, TDRUDClassInst(0, nullptr, ConstPStr("\10Cell.cls"), nullptr), &none, 1), kNoErr);
    EXPECT_EQ(text, "Cell.cls");
}
