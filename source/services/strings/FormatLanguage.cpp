/*
 * Splits format strings into texts and conversions, and keeps the parsed result for each thread.
 * FormatReader moves one cursor over the format, and Next reads a conversion strictly in the order
 * of its parts, from the position to the code. FormatParts runs the reader to the end and stores
 * the parts in a Kept object, which it takes from one of the thread's 32 places. Its destructor
 * puts the object back, so a FormatParts must end on the thread that made it. CharacterSet turns
 * the text between brackets into a table of 256 flags.
 */
#include "services/strings/FormatLanguage.h"
#include "platform/ThreadOwn.h"
#include "text/strings/CString.h"
#include "text/strings/FormatParser.h"
#include "text/strings/StringFmtPrint.h"
#include <algorithm>
#include <string>
#include <utility>

// Own versions of these tests that need no call, since most of the time for a format is spent here.
static bool IsDigitHere(uint8_t c) { return uint8_t(c - '0') < 10; }
static bool IsUpperHere(uint8_t c) { return uint8_t(c - 'A') < 26; }
static std::string_view View(const uint8_t* from, const uint8_t* to) { return {reinterpret_cast<const char*>(from), size_t(to - from)}; }

FormatReader::FormatReader(std::string_view formatToKeep)
    : m_cursor(reinterpret_cast<const uint8_t*>(formatToKeep.data())), m_end(m_cursor + formatToKeep.size()), m_decimalPoint(GetDecimalPoint())
{}

FormatReader::Piece FormatReader::Next()
{
    while (m_cursor < m_end) {
        if (*m_cursor == '\\') {
            m_character = char(ParseEscapeChar(&m_cursor, m_end));
            m_text = {&m_character, 1};
            return kCharacter;
        }
        if (*m_cursor != '%') {
            const uint8_t* const start = m_cursor;
            m_cursor = std::find_if(start, m_end, [](uint8_t c) { return c == '%' || c == '\\'; });
            m_text = View(start, m_cursor);
            return kText;
        }
        m_percent = m_cursor++;
        // A percent sign that ends the format stands for itself, like "%%".
        if (m_cursor == m_end || *m_cursor == '%') {
            m_text = "%";
            m_cursor += m_cursor < m_end;
            return kCharacter;
        }
        // A separator code only changes m_decimalPoint and yields no piece, so the loop goes on.
        // It is tried again after a position, which accepts "%1$,;" too.
        if (SetsDecimalPoint())
            continue;
        ReadPosition();
        if (m_conversion.position && SetsDecimalPoint())
            continue;
        ReadConversion();
        return kConversion;
    }
    return kEnd;
}

void FormatReader::TakeAsText()
{
    m_text = "%";
    // Only the percent sign becomes text here. The characters after it go through Next again, so
    // escapes among them are still resolved.
    m_cursor = m_percent + 1;
}

bool FormatReader::SetsDecimalPoint()
{
    // Digits and letters begin ordinary conversions, so they skip the call. Clearing bit 0x20 maps
    // lower case to upper case, so one test covers both.
    const bool isPossible = m_cursor < m_end && !IsDigitHere(*m_cursor) && !IsUpperHere(*m_cursor & ~0x20);
    return isPossible && ParseDecimalSeparatorCode(&m_cursor, m_end, &m_decimalPoint);
}

bool FormatReader::Skip(char c)
{
    const bool isThere = m_cursor < m_end && *m_cursor == uint8_t(c);
    m_cursor += isThere;
    return isThere;
}

int32_t FormatReader::ReadNumber()  // returns at most INT32_MAX
{
    int32_t number = 0;
    // The limit (INT32_MAX - 9) / 10 is 214748363, and 214748363 * 10 + 9 still fits. A larger
    // number followed by another digit becomes INT32_MAX and stays there, while the cursor still
    // passes all the digits.
    for (; m_cursor < m_end && IsDigitHere(*m_cursor); ++m_cursor)
        number = number > (INT32_MAX - 9) / 10 ? INT32_MAX : number * 10 + (*m_cursor - '0');
    return number;
}

void FormatReader::ReadPosition()
{
    m_conversion = {};
    if (m_cursor == m_end || !IsDigitHere(*m_cursor))
        return;
    const uint8_t* const start = m_cursor;
    m_conversion.position = ReadNumber();
    // Without "$" the digits are flags and width. In "%08d" the number read is 8, but the cursor
    // returns to the "0", which ReadFlags must see.
    if (!m_conversion.position || !Skip('$')) {
        m_conversion.position = 0;
        m_cursor = start;
    }
}

void FormatReader::ReadFlags()
{
    for (; m_cursor < m_end; ++m_cursor)
        switch (*m_cursor) {
        case '-': m_conversion.leftJustify = true; break;
        case '+': m_conversion.plus = true; break;
        case '^': m_conversion.engineering = true; break;
        case '0': m_conversion.padWithZeros = true; break;
        case '#': m_conversion.trimZeros = true; break;
        default: return;
        }
}

void FormatReader::ReadPrecision()
{
    // "%.f" gives precision 0, because ReadNumber returns 0 without digits. "%_f" leaves it at -1,
    // which means absent.
    if (Skip('.'))
        m_conversion.precision = ReadNumber();
    else if (Skip('_')) {
        m_conversion.significantDigits = true;
        if (m_cursor < m_end && IsDigitHere(*m_cursor))
            m_conversion.precision = ReadNumber();
    }
}

void FormatReader::ReadLabel()
{
    m_conversion.hasLabel = Skip('{');
    if (!m_conversion.hasLabel)
        return;
    // Without a closing brace the label takes the rest of the format. A label over 255 characters
    // is cut, but the cursor still moves past all of it.
    const uint8_t* const end = std::find(m_cursor, m_end, '}');
    m_conversion.label = View(m_cursor, end).substr(0, 255);
    m_cursor = end + (end < m_end);
}

void FormatReader::ReadCode()
{
    if (m_cursor == m_end)
        return;
    const uint8_t code = *m_cursor++;
    m_conversion.code = IsUpperHere(code) && code != 'T' ? uint8_t(code | 0x20) : code;
    if (code != '[')
        return;
    // A closing bracket at the start belongs to the set.
    const uint8_t* const start = m_cursor;
    // In "[]x]" the set is "]x", and in "[^]x]" it is "^]x". The loop below moves by whole escape
    // sequences, so a bracket within one doesn't end the set.
    const uint8_t* at = start + (start < m_end && *start == '^');
    at += at < m_end && *at == ']';
    while (at < m_end && *at != ']')
        ParseEscapeChar(&at, m_end);
    m_conversion.set = View(start, at);
    m_cursor = at + (at < m_end);
}

void FormatReader::ReadConversion()
{
    ReadFlags();
    m_conversion.width = ReadNumber();
    ReadPrecision();
    ReadLabel();
    const uint8_t* const brackets = m_cursor;
    if (m_cursor < m_end && *m_cursor == '<')
        SkipTimeFormatBrackets(&m_cursor, m_end);
    m_conversion.timeFormat = View(brackets, m_cursor);
    // One size letter is passed over and not stored, so "%ld" gives the same code as "%d".
    if (m_cursor < m_end && (*m_cursor == 'l' || *m_cursor == 'L' || *m_cursor == 'h'))
        ++m_cursor;
    ReadCode();
    m_conversion.text = View(m_percent, m_cursor);
}

// -- Formats split into parts

struct FormatParts::Kept {
    // The decimal point is compared too, because each part has stored the one that was valid when
    // the format was read.
    bool Is(std::string_view other, int32_t most) const { return conversions == most && decimalPoint == GetDecimalPoint() && format == other; }
    void Read(std::string_view other, int32_t most);

    std::string format;
    std::string texts;  // of all parts, with their escape sequences resolved
    std::vector<FormatPart> parts;
    int32_t conversions = -1;  // -1 until the format has been read completely
    uint8_t decimalPoint = 0;  // the system's decimal point when the format was read
};

void FormatParts::Kept::Read(std::string_view other, int32_t most)
{
    conversions = -1;
    parts.clear();
    texts.clear();
    // The texts are never longer than the format. So the string doesn't grow, and views of it remain valid.
    texts.reserve(other.size());
    // The conversions hold views of the format, so they must refer to this copy and not to the
    // caller's string. Kept stays at one address behind its unique_ptr, which keeps views of even
    // short strings valid.
    format = other;
    decimalPoint = GetDecimalPoint();
    FormatReader reader(format);
    size_t start = 0;
    const auto add = [&](const FormatConversion& conversion, bool isThere) {
        parts.push_back({std::string_view(texts).substr(start), conversion, reader.DecimalPoint(), isThere});
        start = texts.size();
    };
    for (FormatReader::Piece piece = reader.Next(); piece != FormatReader::kEnd; piece = reader.Next()) {
        // Each part so far has one conversion, so the size of parts counts them. With most = 1,
        // "%d %d" gives a part with the first conversion and a last part with the text " %d".
        if (piece == FormatReader::kConversion && int32_t(parts.size()) < most) {
            add(reader.Conversion(), true);
            continue;
        }
        if (piece == FormatReader::kConversion)
            reader.TakeAsText();
        texts += reader.Text();
    }
    // The last part has no conversion and is added even if its text is empty, so parts is never
    // empty after a complete read.
    add({}, false);
    conversions = most;
}

struct FormatParts::Keeper {
    // Formats are mostly constants of programs, which don't move in memory, so their address selects the place.
    std::unique_ptr<Kept>& PlaceOf(std::string_view format)
    {
        // The address 0x1000 gives 0x200 ^ 0x8 = 0x208, which is place 8, and 0x1008 gives place
        // 9. The address is only a hint: Is compares the contents, so other text at the same
        // address is read anew.
        const auto address = uint32_t(reinterpret_cast<uintptr_t>(format.data()));
        return places[(address >> 3 ^ address >> 9) % std::size(places)];
    }
    std::unique_ptr<Kept> places[32];
};

// Moving the object out leaves the place empty. A second FormatParts for the same place, made
// while this one lives, therefore gets its own object, and the one destroyed last stays in the
// place.
FormatParts::FormatParts(std::string_view format, int32_t conversionCount)
    : m_place(ThreadOwn<Keeper>().PlaceOf(format)), m_kept(std::move(m_place))
{
    if (!m_kept)
        m_kept = std::make_unique<Kept>();
    if (!m_kept->Is(format, conversionCount))
        m_kept->Read(format, conversionCount);
}

FormatParts::~FormatParts()
{
    // Longer formats are freed with m_kept, so the places don't hold large buffers.
    if (m_kept->format.size() <= kLongestKept)
        m_place = std::move(m_kept);
}

std::string_view FormatParts::Format() const { return m_kept->format; }
const FormatPart* FormatParts::begin() const { return m_kept->parts.data(); }
const FormatPart* FormatParts::end() const { return begin() + m_kept->parts.size(); }

CharacterSet::CharacterSet(std::string_view set)
{
    const uint8_t* at = reinterpret_cast<const uint8_t*>(set.data());
    const uint8_t* const end = at + set.size();
    const bool isInverse = at < end && *at == '^';
    at += isInverse;
    for (int32_t previous = -1; at < end;) {
        // A dash is a member if it comes first, last or right after a range: "a-c-e" has a to c,
        // the dash and e. An escaped dash starts with a backslash, so it never makes a range.
        const bool isRange = *at == '-' && previous >= 0 && at + 1 < end;
        at += isRange;
        const int32_t c = ParseEscapeChar(&at, end);
        // The counter is wider than a byte, since a uint8_t could never pass 255 and the loop
        // would not end. A backward range such as "z-a" adds nothing beyond the z already set.
        for (int32_t member = isRange ? previous : c; member <= c; member++)
            has[member] = true;
        previous = isRange ? -1 : c;
    }
    if (isInverse)
        std::ranges::transform(has, has, [](bool isMember) { return !isMember; });
}
