#include "config/IniData.h"
#include <charconv>
#include <cstring>
#include <utility>

static bool IsLineEnd(char c) { return uint8_t(c) <= '\r' && (c == '\n' || c == '\r' || !c); }

// Returns the number of characters in front of the first one for which isIt returns true. Skips four characters at a time as long as all of
// them, XORed with `bits`, are at least `limit`.
template <class IsIt> static size_t LengthUpTo(std::string_view text, uint8_t limit, uint8_t bits, IsIt isIt)
{
    constexpr uint32_t kEach = 0x01010101;
    size_t length = 0;
    for (uint32_t word; length + 4 <= text.size(); length += 4) {
        std::memcpy(&word, text.data() + length, 4);
        word ^= bits * kEach;
        if ((word - limit * kEach) & ~word & 0x80 * kEach)
            break;
    }
    while (length < text.size() && !isIt(text[length]))
        length++;
    return length;
}
static size_t LengthOfLine(std::string_view text) { return LengthUpTo(text, '\r' + 1, 0, IsLineEnd); }

bool IniLines::Next(std::string_view* line)
{
    if (m_end && !m_text.empty() && m_text[0] && IsLineEnd(m_text[0]) && m_text[0] != m_end)
        m_text.remove_prefix(1);
    if (m_text.empty())
        return false;
    const size_t length = LengthOfLine(m_text);
    *line = m_text.substr(0, length);
    m_end = length < m_text.size() ? m_text[length] : 0;
    m_endsAtZero = length < m_text.size() && !m_end;
    m_text.remove_prefix(std::min(length + 1, m_text.size()));
    return true;
}

static constexpr std::string_view kContinuation = " Line";

int32_t IniContinuationNumber(std::string_view name)
{
    size_t digits = name.size();
    while (digits && name[digits - 1] >= '0' && name[digits - 1] <= '9')
        digits--;
    if (digits == name.size() || !digits || name[digits - 1] != kContinuation.back())
        return -1;
    const size_t mark = name.find(kContinuation);
    if (mark == name.npos)
        return -1;
    int32_t number = -1;
    const char* end = name.data() + name.size();
    const auto [rest, err] = std::from_chars(name.data() + mark + kContinuation.size(), end, number);
    return err == std::errc() && rest == end && number >= 0 ? number : -1;
}

namespace {

constexpr std::string_view kUTF8Mark = "\xEF\xBB\xBF";
constexpr std::string_view kWideMarks[] = {"\xFF\xFE", "\xFE\xFF", {"\0\0\xFE\xFF", 4}};

class IniParser {
public:
    IniParser(IniContent* content, IniReadFlags flags, bool keepsComments)
        : m_content(content), m_flags(flags), m_keepsComments(keepsComments)
    {
    }

    void Parse(std::string_view text)
    {
        IniLines lines(text);
        m_end = text.data() + text.size();
        for (std::string_view line; lines.Next(&line);)
            m_lines.push_back(line);
        m_content->mayHideKeys = text.find('\0') != text.npos && MayHideKeys();
        for (; m_next < m_lines.size(); m_next++) {
            m_lineBegin = m_lines[m_next].data();
            if (!TakeLine(TrimIniText(m_lines[m_next])) && m_keepsComments && !m_comments)
                m_comments = m_lineBegin;
        }
        m_lineBegin = m_end;
        TakeComments(&m_content->comments);
    }

private:
    bool EndsAtZero(std::string_view line) const { return line.end() != m_end && !*line.end(); }

    // Returns true if zero bytes, which a damaged file has in place of lost data, may have replaced keys. Several in a row can stand for
    // any text, a single one for a character of a name.
    bool MayHideKeys() const
    {
        for (size_t i = 0; i < m_lines.size(); i++) {
            const std::string_view next = i + 1 < m_lines.size() ? m_lines[i + 1] : std::string_view(m_end, 0);
            const bool isWhole = m_lines[i].empty() ? next.empty() : m_lines[i].find_first_of("=];") != std::string_view::npos;
            if (EndsAtZero(m_lines[i]) && (!isWhole || (next.empty() && EndsAtZero(next))))
                return true;
        }
        return false;
    }

    // Returns false if the line is neither a section nor a key. It then counts as a comment.
    bool TakeLine(std::string_view text)
    {
        return text.starts_with('[') ? TakeSection(text) : !text.starts_with(';') && TakeKey(text);
    }

    bool TakeSection(std::string_view text)
    {
        const size_t end = std::min(text.find(']'), text.size());
        const std::string_view name = TrimIniText(text.substr(1, end - 1));
        if (end == text.size() || name.empty())
            return false;
        m_section = &m_content->sections.FindOrAdd(name);
        m_section->isFromFile = true;
        m_section->endsAtZero = EndsAtZero(m_lines[m_next]);
        if (!m_section->keys.Count())
            m_section->keys.Reserve(LinesBelow());
        if (m_keepsComments)
            m_section->remark.Append(text.substr(end + 1));
        TakeComments(&m_section->comments);
        return true;
    }

    // Returns the number of lines up to the next section, which is the most keys that this one can have. Each line is counted for one
    // section only.
    size_t LinesBelow()
    {
        size_t end = std::max(m_next + 1, m_counted);
        while (end < m_lines.size() && !m_lines[end].starts_with('['))
            end++;
        return end - std::max(m_next + 1, std::exchange(m_counted, end));
    }

    bool TakeKey(std::string_view text)
    {
        const bool isLoose = m_flags & kIniReadLoose;
        size_t end = LengthUpTo(text, 1, '=', [](char c) { return c == '='; });
        if (isLoose)
            end = std::min(text.substr(0, end).find(':'), end);
        const std::string_view name = TrimIniText({text.data(), end});
        if (end == text.size() || name.empty())
            return false;
        text.remove_prefix(end + (text[end] == ':' && end + 1 < text.size() && text[end + 1] == '=' ? 2 : 1));
        const std::string_view value = TrimIniText(text);
        if (value.empty() && !(m_flags & kIniReadEmptyValues))
            return false;
        if (!m_section && isLoose)
            m_section = &m_content->sections.FindOrAdd(kIniNoSection);
        if (!m_section)
            return false;
        SetKey(m_section->keys.FindOrAdd(name), value);
        return true;
    }

    void SetKey(IniEntry& key, std::string_view value)
    {
        key.quote = QuoteAround(value);
        key.value = key.quote ? value.substr(1, value.size() - 2) : value;
        key.endsAtZero = EndsAtZero(m_lines[m_next]);
        TakeComments(&key.comments);
    }

    char QuoteAround(std::string_view value) const
    {
        const char quote = value.size() >= 2 && value.front() == value.back() ? value.front() : 0;
        const bool isQuote = (quote == '"' && m_flags & kIniReadDoubleQuotes) ||
                             (quote == '\'' && m_flags & kIniReadSingleQuotes);
        return isQuote ? quote : 0;
    }

    // Stores the lines between the last item and this line as comments of the new item. If an item's name is repeated, its earlier comments
    // are kept.
    [[gnu::always_inline]] void TakeComments(IniText* comments)
    {
        if (m_comments)
            comments->Append(std::string_view(std::exchange(m_comments, nullptr), m_lineBegin));
    }

    IniContent* m_content;
    const IniReadFlags m_flags;
    const bool m_keepsComments;
    IniSection* m_section = nullptr;
    std::vector<std::string_view> m_lines;
    size_t m_next = 0, m_counted = 0;  // numbers of lines
    const char* m_end = nullptr;  // end of the text
    const char* m_lineBegin = nullptr;
    const char* m_comments = nullptr;  // first line of the comments for the next item; null if there are none
};

bool HasContinuedValues(const IniSection& section)
{
    return std::ranges::any_of(section.keys, [](const IniEntry& key) { return IniContinuationNumber(key.name) == 1; });
}

// Adds a piece to a long value. If quotes are part of the values, each piece has its own pair, and the whole value keeps only one.
void AppendPiece(IniEntry& whole, IniEntry piece)
{
    if (whole.HasQuotesInValue() && piece.HasQuotesInValue()) {
        whole.value.DropLast();
        piece.value = std::string_view(piece.value).substr(1);
    }
    whole.value.Append(std::move(piece.value));
    whole.endsAtZero |= piece.endsAtZero;
    whole.comments.Append(std::move(piece.comments));
}

IniList<IniEntry> JoinContinuedValues(IniList<IniEntry>& keys)
{
    IniList<IniEntry> joined;
    IniEntry* run = nullptr;  // the value to which the next piece belongs
    for (IniEntry& key : keys) {
        int32_t number = IniContinuationNumber(key.name);
        if (run && number >= 0 && number != 1) {
            AppendPiece(*run, std::move(key));
            continue;
        }
        std::string_view name = key.name;
        if (number == 1) {
            const std::string_view whole = TrimIniText(name.substr(0, name.find(kContinuation)));
            if (keys.Find(whole) || joined.Find(whole))
                number = -1;  // the whole key exists already, so this isn't a piece of it
            else
                name = whole;
        }
        IniEntry& entry = joined.FindOrAdd(name);
        entry.value = std::move(key.value);
        entry.quote = key.quote;
        entry.endsAtZero = key.endsAtZero;
        entry.comments.Append(std::move(key.comments));
        run = number == 1 ? &entry : nullptr;
    }
    return joined;
}

}  // namespace

IniStatus IniParse(IniFile* ini, std::string text)
{
    for (std::string_view mark : kWideMarks)
        if (text.starts_with(mark))
            return kIniCharacterSetErr;
    return WithIniMemory(kIniMemErr, [&] {
        IniContent content{std::make_unique<const std::string>(std::move(text)), {}, {}};
        IniParser parser(&content, ini->readFlags, ini->readFlags & kIniReadComments && !ini->isSorted);
        parser.Parse(std::string_view(*content.text).substr(content.text->starts_with(kUTF8Mark) ? kUTF8Mark.size() : 0));
        for (IniSection& section : content.sections)
            if (HasContinuedValues(section))
                section.keys = JoinContinuedValues(section.keys);
        ini->content = std::move(content);
        if (ini->isSorted)
            IniSortAll(ini);
        return kIniOk;
    });
}
