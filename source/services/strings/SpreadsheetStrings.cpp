/*
 * Turns arrays into delimited text and back. Writing recurses through the dimensions while one
 * element pointer advances in storage order. Reading first splits the text into views of pages,
 * rows and cells, then derives the array's sizes from them, resizes the array and scans the cells
 * into it in the same order. The views point into the caller's text and delimiters, which must
 * stay unchanged until the last cell is scanned. From three dimensions on, a page is a line of
 * indices in brackets, its rows, and an empty line.
 */
#include "services/strings/SpreadsheetStrings.h"
#include "core/JQExcept.h"
#include "services/strings/ValueFormatter.h"
#include "services/strings/ValueScanner.h"
#include "text/numbers/TextToNum.h"
#include "types/core/variants/DataPtr.h"
#include "types/kinds/containers/ArrayData.h"
#include <algorithm>
#include <vector>

// A negative length counts as 0; cast directly to size_t it would become a huge one.
static std::string_view View(int32_t length, const void* text) { return {static_cast<const char*>(text), size_t(std::max(length, 0))}; }

// Gives an empty type if there is no map or the type isn't an array, which both callers answer
// with kArgErr.
static TDRArrayBase ArrayType(OrNull<const DSTM*> typeMap, int32_t typeIndex)
{
    const TDR type = typeMap ? typeMap->GetTME(uint32_t(typeIndex)).GetTD() : TDR();
    return type.IsArrayOnly() ? TDRArrayBase(type) : TDRArrayBase();
}

// -- Writing

namespace {

// Good for one Write, which moves the text out and leaves m_datum past the last element. m_sizes
// points into the array's own block, so the array must not be resized meanwhile.
class TableWriter {
public:
    TableWriter(UHandle array, const TDRArrayBase& type, std::string_view format, std::string_view delimiter)
        : m_sizes(reinterpret_cast<const int32_t*>(*array)), m_counters(type.GetNumDims()), m_element(type.GetEltTD()), m_format(format),
          m_delimiter(delimiter), m_datum(DataPtr(&array, type).Begin())
    {}
    std::string Write()
    {
        WriteTableLevel(0);
        return std::move(m_text);
    }

private:
    void WriteTableLevel(size_t level);
    void WritePageIndices();

    const int32_t* m_sizes;
    std::vector<int32_t> m_counters;  // the current index in each dimension
    TDR m_element;
    std::string_view m_format, m_delimiter;
    DataEltPtr m_datum;
    std::string m_text;
};

// The last two indices, row and column, are written as 0: page 1 of a three-dimensional array
// gives "[1, 0, 0]".
void TableWriter::WritePageIndices()
{
    const char* separator = "[";
    for (size_t i = 0; i < m_counters.size(); i++) {
        m_text += separator + std::to_string(i + 2 < m_counters.size() ? m_counters[i] : 0);
        separator = ", ";
    }
    m_text += "]\n";
}

void TableWriter::WriteTableLevel(size_t level)
{
    // Adding to level, rather than subtracting from the unsigned size, avoids wrapping with one or
    // two dimensions, where no level is a page.
    const bool isPage = level + 3 == m_counters.size(), isCell = level + 1 == m_counters.size();
    // A reference, so that WritePageIndices sees the current index.
    int32_t& i = m_counters[level];
    for (i = 0; i < m_sizes[level]; i++) {
        if (isPage)
            WritePageIndices();
        if (!isCell)
            WriteTableLevel(level + 1);
        else {
            OrThrow(FormatValue(m_element, m_datum.GetData(), m_format, &m_text));
            ++m_datum;
            // The last cell of a row gets a line end instead of a delimiter: 2 by 2 elements give
            // "1\t2\n3\t4\n".
            m_text += i + 1 < m_sizes[level] ? m_delimiter : "\n";
        }
        if (isPage)
            m_text += '\n';
    }
}

}  // namespace

static std::string_view Given(std::string_view text, std::string_view otherwise) { return text.empty() ? otherwise : text; }

MgErr ArrayToTable(OrNull<UHandle> array, const DSTM* typeMap, int32_t arrayTypeIndex, int32_t formatLength, const uint8_t* formatOrDefault,
                   LStrHandle* result, int32_t delimiterLength, const uint8_t* delimiterOrDefault)
{
    const TDRArrayBase type = ArrayType(typeMap, arrayTypeIndex);
    if (!type || !type.GetNumDims() || !result)
        return kArgErr;
    std::string text;
    if (array) {
        // Only the overflow flag matters here: sizes whose product doesn't fit are refused before
        // an element is visited. A null array skips all this and gives an empty string.
        int32_t overflow = 0;
        NArrayElts(int32_t(type.GetNumDims()), reinterpret_cast<const int32_t*>(*array), &overflow);
        if (overflow)
            return kMemErr;
        const std::string_view cellFormat = Given(View(formatLength, formatOrDefault), type.GetEltTD().IsStringOnly() ? "%s" : "%g");
        text = TableWriter(array, type, cellFormat, Given(View(delimiterLength, delimiterOrDefault), "\t")).Write();
    }
    return LStrFromPtr(result, int32_t(text.size()), text.data());
}

// -- Reading

namespace {

using Row = std::vector<std::string_view>;

// Read must run before the other public methods. The delimiters are held by reference and must
// outlive the reader.
class TableReader {
public:
    TableReader(std::string_view text, size_t dimensions, const std::vector<std::string_view>& delimiters)
        : m_rest(text), m_dimensions(dimensions), m_delimiters(delimiters)
    {}

    void Read();
    std::vector<int32_t> Sizes() const;  // throws std::bad_alloc if there are too many cells
    std::string_view Cell(size_t page, size_t row, size_t column) const;
    size_t PageCount() const { return m_pages.size(); }
    size_t RowCount() const { return m_rowCount; }
    size_t ColumnCount() const { return m_columnCount; }

private:
    size_t DelimiterAt(size_t place) const;  // returns the delimiter's length, or 0
    size_t LineEndAt(size_t place) const;
    Row TakeRow();
    void TakePageIndices();

    std::string_view m_rest;
    size_t m_dimensions;
    const std::vector<std::string_view>& m_delimiters;
    std::vector<std::vector<Row>> m_pages;
    std::vector<int32_t> m_leadingSizes;  // sizes that the indices of the pages tell
    size_t m_rowCount = 0, m_columnCount = 0;
};

// The first match wins, so a longer delimiter must come before a shorter one that it starts with.
size_t TableReader::DelimiterAt(size_t place) const
{
    for (const std::string_view delimiter : m_delimiters)
        if (m_rest.substr(place, delimiter.size()) == delimiter)
            return delimiter.size();
    return 0;
}

// Returns 2 for "\r\n", 1 for a lone '\r' or '\n', and otherwise 0. The place must lie inside the
// remaining text.
size_t TableReader::LineEndAt(size_t place) const
{
    const char c = m_rest[place];
    return c == '\r' && m_rest.substr(place + 1, 1) == "\n" ? 2 : c == '\r' || c == '\n';
}

// In a text with one dimension, line ends belong to the cells, except for one at the end of the text. This holds even if the delimiter is a
// line end: when such an array is written it ends with one line end more than it has delimiters, and so it reads back unchanged.
Row TableReader::TakeRow()
{
    Row row;
    size_t start = 0, at = 0, lineEnd = 0;
    while (at < m_rest.size()) {
        lineEnd = LineEndAt(at);
        if (lineEnd && (m_dimensions > 1 || at + lineEnd == m_rest.size()))
            break;
        // Without this reset, a delimiter that begins with a line end and closes the text would
        // leave a stale length. With "a\n;" and the delimiter "\n;", 4 bytes would be removed from
        // 3.
        lineEnd = 0;
        const size_t delimiter = DelimiterAt(at);
        if (delimiter) {
            row.push_back(m_rest.substr(start, at - start));
            start = at + delimiter;
        }
        at += delimiter ? delimiter : 1;
    }
    // The last cell has no delimiter after it, so a row has at least one cell, and "a," gives two,
    // the second empty.
    row.push_back(m_rest.substr(start, at - start));
    m_rest.remove_prefix(at + lineEnd);
    return row;
}

// Indices only enlarge the leading sizes; the pages themselves stay in text order. With three
// dimensions, "[4, 0, 0]" raises the one leading size to at least 5. As sizes start at 1 and never
// shrink, negative indices do no harm.
void TableReader::TakePageIndices()
{
    const size_t end = std::min(m_rest.find_first_of("\r\n"), m_rest.size());
    const uint8_t* at = reinterpret_cast<const uint8_t*>(m_rest.data());
    const uint8_t* const lineEnd = at + end;
    at += at < lineEnd && *at == '[';
    for (int32_t& size : m_leadingSizes) {
        const int32_t index = DecStrToNum(&at, int32_t(lineEnd - at), iL);
        // INT32_MAX is kept as it is, because adding 1 would overflow.
        size = std::max(size, index < INT32_MAX ? index + 1 : index);
        at = std::find(at, lineEnd, ',');
        at += at < lineEnd;
    }
    m_rest.remove_prefix(end + (end < m_rest.size() ? LineEndAt(end) : 0));
}

void TableReader::Read()
{
    const bool hasPages = m_dimensions > 2;
    m_leadingSizes.assign(hasPages ? m_dimensions - 2 : 0, 1);
    while (!m_rest.empty()) {
        if (hasPages)
            TakePageIndices();
        std::vector<Row>& page = m_pages.emplace_back();
        while (!m_rest.empty()) {
            // Tested before TakeRow, which would make a row with one empty cell of this line. With
            // two dimensions an empty line is just such a row.
            if (const size_t emptyLine = hasPages ? LineEndAt(0) : 0) {
                m_rest.remove_prefix(emptyLine);
                break;
            }
            page.push_back(TakeRow());
            m_columnCount = std::max(m_columnCount, page.back().size());
        }
        m_rowCount = std::max(m_rowCount, page.size());
    }
    // A nonzero m_rowCount means that some page has rows, so the loop stops before m_pages runs
    // empty.
    while (m_rowCount && m_pages.back().empty())  // a page without rows: there were only empty lines, or indices without a page
        m_pages.pop_back();
}

std::vector<int32_t> TableReader::Sizes() const
{
    // The longest row and the longest page set the sizes, so a short text can ask for a huge
    // array: one row of 100,000 cells among 100,000 rows makes 10,000,000,000 cells.
    const uint64_t cells = uint64_t(m_columnCount) * m_rowCount;
    if (m_columnCount > INT32_MAX || cells > INT32_MAX || cells * m_pages.size() > INT32_MAX)
        throw std::bad_alloc();
    std::vector<int32_t> sizes = m_leadingSizes;
    uint64_t pages = 1;
    // Capping the product at each step keeps the next multiplication within 64 bits.
    for (const int32_t size : sizes)
        pages = std::min<uint64_t>(pages * uint32_t(size), INT32_MAX);
    if (!sizes.empty() && pages != m_pages.size()) {  // the indices don't fit the number of pages
        // With leading sizes 2 and 3 but 5 pages, the sizes become 1 and 5. The product of all
        // sizes must equal pages times rows times columns, since TableToArray writes that many
        // elements.
        std::ranges::fill(sizes, 1);
        sizes.back() = int32_t(m_pages.size());
    }
    if (m_dimensions > 1)
        sizes.push_back(int32_t(m_rowCount));
    sizes.push_back(int32_t(m_columnCount));
    return sizes;
}

std::string_view TableReader::Cell(size_t page, size_t row, size_t column) const
{
    const std::vector<Row>& rows = m_pages[page];
    // Rows and pages may be shorter than the longest; their missing cells read as empty text.
    return row < rows.size() && column < rows[row].size() ? rows[row][column] : std::string_view();
}

// With isArray, delimiter is a handle to an array of strings, and length is unused. Empty strings
// are dropped, and there is no tab by default: without delimiters a line is a single cell.
std::vector<std::string_view> Delimiters(int32_t length, const void* delimiter, bool isArray)
{
    if (!isArray)
        return {Given(View(length, delimiter), "\t")};
    std::vector<std::string_view> all;
    const LStrArrayHandle list = static_cast<LStrArrayHandle>(const_cast<void*>(delimiter));
    for (int32_t i = 0; list && i < (*list)->count; i++)
        if (const LStrHandle h = (*list)->elements[i]; LHStrLen(h) > 0)
            all.push_back(View(LHStrLen(h), LHStrBuf(h)));
    // Longest first, as DelimiterAt needs: given "," and ",,", the text "a,,b" has two cells, not
    // three.
    std::ranges::stable_sort(all, std::greater(), &std::string_view::size);
    return all;
}

}  // namespace

MgErr TableToArray(int32_t length, const uint8_t* text, int32_t formatLength, const uint8_t* formatOrDefault, const DSTM* typeMap, int32_t arrayTypeIndex,
                   UHandle* array, int32_t delimiterLength, OrNull<const void*> delimiterOrArray, Bool32 delimiterIsArray)
{
    const TDRArrayBase type = ArrayType(typeMap, arrayTypeIndex);
    if (!type || !type.GetNumDims() || !array)
        return kArgErr;
    if (length <= 0) {
        JQDataPtr(type, array).Deflate();
        return kNoErr;
    }
    const std::vector<std::string_view> delimiters = Delimiters(delimiterLength, delimiterOrArray, delimiterIsArray);
    TableReader table(View(length, text), type.GetNumDims(), delimiters);
    table.Read();
    // The array is still untouched here, so a table that is too large throws without changing it.
    const std::vector<int32_t> sizes = table.Sizes();
    if (const MgErr err = SetArraySizes(type.Imp(), int32_t(sizes.size()), array, sizes.data()))
        return err;
    const TDR element = type.GetEltTD();
    DataEltPtr datum = DataPtr(array, type).Begin();
    // The column runs fastest, as in storage. The element pointer advances for missing cells too,
    // which keeps later cells in their places.
    for (size_t page = 0; page < table.PageCount(); page++)
        for (size_t row = 0; row < table.RowCount(); row++)
            for (size_t column = 0; column < table.ColumnCount(); column++, ++datum)
                ScanSingleValue(element, View(formatLength, formatOrDefault), table.Cell(page, row, column), nullptr, datum.GetData());
    return kNoErr;
}
