/*
 * Checks how arrays become delimited text and how text, even uneven, empty or oversized, becomes
 * an array. A Table owns one array and the DSTM entry that gives its type; Set and Read write to
 * that array, while Text and Shape turn it into strings to compare. One Table often serves several
 * steps, so a Read has to replace the sizes and cells that the step before it left.
 */
#include "services/strings/SpreadsheetStrings.h"
#include "support/Texts.h"
#include "types/core/variants/DataPtr.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"
#include <gtest/gtest.h>
#include <vector>

namespace {

class Table {
public:
    Table(const TDR& element, uint32_t dimensions)
    {
        m_type = TDRArray(int32_t(dimensions), element);
        EXPECT_EQ(m_types.AddEntry({m_type, 0}, &m_index), kNoErr);
    }
    ~Table() { JQDataPtr(m_type, &m_array).Deflate(); }

    // Sizes go from the outermost dimension to the innermost, and the last index runs fastest as
    // the numbers fill the cells. The loop is bounded by the numbers alone, so their count must
    // not exceed the product of the sizes: {2, 3} takes up to six.
    void Set(const std::vector<int32_t>& sizes, const std::vector<double>& numbers)
    {
        ASSERT_EQ(SetArraySizes(TDRArrayBase(m_type).Imp(), int32_t(sizes.size()), &m_array, sizes.data()), kNoErr);
        DataEltPtr datum = DataPtr(&m_array, m_type).Begin();
        for (size_t i = 0; i < numbers.size(); i++, ++datum)
            datum.SetDatumFromDouble(numbers[i]);
    }
    std::string Text(std::string_view format, std::string_view delimiter = "")
    {
        LText text;
        EXPECT_EQ(ArrayToTable(m_array, &m_types, int32_t(m_index), int32_t(format.size()), reinterpret_cast<const uint8_t*>(format.data()),
                               &text.h, int32_t(delimiter.size()), reinterpret_cast<const uint8_t*>(delimiter.data())),
                  kNoErr);
        return text.Str();
    }
    // A delimiter is given either as bytes with their length or, with isArray set, as a handle to
    // an array of strings, where the length stays 0. Without one, tabs divide the cells.
    MgErr Read(std::string_view text, std::string_view format, const void* delimiter = nullptr, int32_t delimiterLength = 0,
               bool isArray = false)
    {
        return TableToArray(int32_t(text.size()), reinterpret_cast<const uint8_t*>(text.data()), int32_t(format.size()),
                            reinterpret_cast<const uint8_t*>(format.data()), &m_types, int32_t(m_index), &m_array, delimiterLength,
                            delimiter, isArray);
    }
    // "2x3: 1 2 3 4 5 6"
    std::string Shape() const
    {
        std::string text;
        if (!m_array)
            return "null";
        int32_t count = 1;
        for (uint32_t i = 0; i < TDRArrayBase(m_type).GetNumDims(); i++) {
            // The array's block begins with one int32_t size per dimension. Their product bounds
            // the loop below, so a size of 0 leaves nothing after the colon, as in "1x0x0:".
            const int32_t size = reinterpret_cast<const int32_t*>(*m_array)[i];
            text += (i ? "x" : "") + std::to_string(size);
            count *= size;
        }
        text += ":";
        DataEltPtr datum = DataPtr(const_cast<UHandle*>(&m_array), m_type).Begin();
        for (int32_t i = 0; i < count; i++, ++datum)
            text += " " + (datum.GetTD().IsString() ? StringAt(datum.GetData()) : std::to_string(int32_t(datum.GetDatumAsDouble())));
        return text;
    }

private:
    static std::string StringAt(const void* datum)
    {
        const LStrHandle h = *static_cast<const LStrHandle*>(datum);
        return "'" + std::string(LHStrBuf(h), LHStrBuf(h) + LHStrLen(h)) + "'";
    }

    DSTM m_types;
    TDR m_type;
    uint32_t m_index = 0;
    UHandle m_array = nullptr;
};

}  // namespace

TEST(SpreadsheetStrings, HoldArraysOfAnyDimensions)
{
    Table row(GetfD(), 1);
    EXPECT_EQ(row.Text(""), "");
    row.Set({2}, {1.5, 2});
    EXPECT_EQ(row.Text("%.1f", ","), "1.5,2.0\n");
    EXPECT_EQ(row.Text(""), "1.500000\t2.000000\n");

    Table table(GetiL(), 2);
    table.Set({2, 3}, {1, 2, 3, 4, 5, 6});
    const std::string text = table.Text("%d");
    EXPECT_EQ(text, "1\t2\t3\n4\t5\t6\n");
    table.Set({1, 1}, {0});
    EXPECT_EQ(table.Read(text, "%d"), kNoErr);
    EXPECT_EQ(table.Shape(), "2x3: 1 2 3 4 5 6");

    Table pages(GetiL(), 3);
    pages.Set({2, 2, 2}, {1, 2, 3, 4, 5, 6, 7, 8});
    // With three dimensions, a line with the indexes of its first cell stands before each page,
    // and an empty line ends it.
    const std::string book = pages.Text("%d", " ");
    EXPECT_EQ(book, "[0, 0, 0]\n1 2\n3 4\n\n[1, 0, 0]\n5 6\n7 8\n\n");
    EXPECT_EQ(pages.Read("", "%d"), kNoErr);
    EXPECT_EQ(pages.Shape(), "null");
    EXPECT_EQ(pages.Read(book, "%d", " ", 1), kNoErr);
    EXPECT_EQ(pages.Shape(), "2x2x2: 1 2 3 4 5 6 7 8");

    Table library(GetiL(), 4);
    library.Set({2, 2, 1, 1}, {1, 2, 3, 4});
    EXPECT_EQ(library.Read(library.Text("%d"), "%d"), kNoErr);
    EXPECT_EQ(library.Shape(), "2x2x1x1: 1 2 3 4");
}

TEST(SpreadsheetStrings, AreReadAsFarAsTheyGo)
{
    // Absent or unreadable cells become 0. "\r\n" is one line end and a lone '\r' is one too,
    // hence the empty middle row of the second case. In one dimension only the comma divides:
    // "1,2\n3,4" has the cells "1", "2\n3" and "4", and %d reads 2 from the second. Numbers in
    // brackets do not choose the place of a page, so 2147483647 simply starts the second one.
    const struct {
        const char* text;
        uint32_t dimensions;
        const char* shape;
    } cases[] = {
        {"1,2\n3", 2, "2x2: 1 2 3 0"},       {"1,2\r\n\r3\r", 2, "3x2: 1 2 0 0 3 0"}, {"1,x,3\n", 1, "3: 1 0 3"},     {"1,2\n3,4", 1, "3: 1 2 4"},
        {"\n", 2, "1x1: 0"},                 {",", 1, "2: 0 0"},                       {"[9]\n1\n\n[]\n2", 3, "2x1x1: 1 2"},
        {"[0,0,0]\n1\n\n[2147483647,0]\n2\n3,4\n", 3, "2x2x2: 1 0 0 0 2 0 3 4"},       {"[0", 3, "1x0x0:"},
    };
    for (const auto& c : cases) {
        Table table(GetiL(), c.dimensions);
        EXPECT_EQ(table.Read(c.text, "%d", ",", 1), kNoErr);
        EXPECT_EQ(table.Shape(), c.shape) << c.text;
    }
}

TEST(SpreadsheetStrings, ReadARowThatLineEndsDivideAsItWas)
{
    Table row(GetiL(), 1);
    row.Set({2}, {1, 2});
    const std::string text = row.Text("%d", "\n");
    EXPECT_EQ(text, "1\n2\n");
    // The final line end closes the row and starts no third cell, although it equals the
    // delimiter.
    EXPECT_EQ(row.Read(text, "%d", "\n", 1), kNoErr);
    EXPECT_EQ(row.Shape(), "2: 1 2");
}

TEST(SpreadsheetStrings, HoldTexts)
{
    Table table(TDRString(""), 2);
    EXPECT_EQ(table.Read("a b\tc\n\td\n", ""), kNoErr);
    EXPECT_EQ(table.Shape(), "2x2: 'a b' 'c' '' 'd'");
    EXPECT_EQ(table.Text(""), "a b\tc\n\td\n");
    LStrArrayHandle delimiters = nullptr;
    ASSERT_EQ(LStrArrayResize(&delimiters, 3), kNoErr);
    ASSERT_EQ(CToLHStr(";", &(*delimiters)->elements[0]), kNoErr);
    ASSERT_EQ(CToLHStr(";;", &(*delimiters)->elements[1]), kNoErr);
    // The longer delimiter wins although it comes second in the list; with ";" matched first, an
    // empty cell would stand between 'a' and 'b'.
    EXPECT_EQ(table.Read("a;;b;c", "", delimiters, 0, true), kNoErr);
    EXPECT_EQ(table.Shape(), "1x3: 'a' 'b' 'c'");
    (void)LStrArrayResize(&delimiters, 0);
}

TEST(SpreadsheetStrings, RefuseWhatIsNoArray)
{
    DSTM types;
    uint32_t index;
    ASSERT_EQ(types.AddEntry({GetiL(), 0}, &index), kNoErr);
    LText text;
    UHandle array = nullptr;
    EXPECT_EQ(ArrayToTable(nullptr, &types, int32_t(index), 0, nullptr, &text.h, 0, nullptr), kArgErr);
    EXPECT_EQ(TableToArray(0, nullptr, 0, nullptr, &types, int32_t(index), &array, 0, nullptr, 0), kArgErr);
    EXPECT_EQ(ArrayToTable(nullptr, nullptr, 0, 0, nullptr, &text.h, 0, nullptr), kArgErr);
    // One long row among many short ones makes a table with more cells than fit into memory.
    Table table(GetiL(), 2);
    // 100000 commas make 100001 columns and the line ends make 100000 rows, about ten billion
    // cells, more than an int32_t can count.
    const std::string large = std::string(100000, ',') + std::string(100000, '\n');
    MgErr err = kNoErr;
    try {
        err = table.Read(large, "%d", ",", 1);
    } catch (const std::bad_alloc&) {
        err = kMemErr;
    }
    EXPECT_EQ(err, kMemErr);
}

TEST(SpreadsheetStrings, EmptyLinesAtTheEndAreNoPage)
{
    Table table(GetiL(), 3);
    EXPECT_EQ(table.Read("[0, 0, 0]\n1\t2\n\n[1, 0, 0]\n3\t4\n\n\n\r\n", "%d"), kNoErr);
    EXPECT_EQ(table.Shape(), "2x1x2: 1 2 3 4");
    // A heading with no rows after it adds no page to the one already read, so the first size is
    // 1.
    EXPECT_EQ(table.Read("[0, 0, 0]\n1\t2\n\n[1, 0, 0]\n", "%d"), kNoErr);
    EXPECT_EQ(table.Shape(), "1x1x2: 1 2");
}
