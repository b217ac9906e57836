/*
 * Turns the content of an IniFile into text in one pass. WriteAll goes through the sections, Write
 * puts out a section's comments, header and keys, and values that are too long for a line go to
 * WriteSplit. All output passes through Line, which appends to the caller's string and chooses the
 * line end. The first error stops the pass, and the string then keeps what was written so far.
 */
#include "config/IniData.h"
#include <cstdio>

namespace {

class IniWriter {
public:
    IniWriter(const IniFile* ini, std::string* text)
        : m_ini(ini), m_text(text), m_writesComments(ini->writeFlags & kIniWriteComments),
          m_separator(ini->writeFlags & kIniWriteSpacedSeparator ? " = " : "=")
    {
    }

    IniStatus WriteAll()
    {
        bool isPreviousFromFile = false;
        for (const IniSection& section : m_ini->content.sections) {
            // Sections from a file bring their empty lines along as comments, but a new section
            // has none, so it needs one in front.
            if (m_writesComments && isPreviousFromFile && !section.isFromFile)
                Line({});
            if (IniStatus status = Write(section))
                return status;
            isPreviousFromFile = section.isFromFile;
        }
        Comments(m_ini->content.comments);
        return kIniOk;
    }

private:
    IniStatus Write(const IniSection& section)
    {
        // The keys of "(null)" are written without a header, so that they stand before the first
        // section again.
        const bool isNamed = !SameIniName(section.name, kIniNoSection);
        if (isNamed) {
            Comments(section.comments);
            Line({"[", section.name, "]", section.remark}, section.endsAtZero);
        }
        for (const IniEntry& key : section.keys) {
            Comments(key.comments);
            if (IniStatus status = Write(key))
                return status;
        }
        // For sections that were read from a file, the empty lines are part of the comments.
        if (!m_writesComments || (!section.isFromFile && isNamed))
            Line({});
        return kIniOk;
    }

    IniStatus Write(const IniEntry& key)
    {
        const std::string_view quote(&key.quote, key.quote ? 1 : 0);
        const std::string_view name = key.name, value = key.value;
        // With " = " and quotes, "Path" and 71 characters make 4 + 3 + 71 + 2 = 80, which fits the
        // default limit; one more character causes a split.
        const size_t length = name.size() + m_separator.size() + value.size() + 2 * quote.size();
        if (m_ini->maxLineLength != -1 && int32_t(length) > m_ini->maxLineLength)
            return WriteSplit(key, quote);
        Line({name, m_separator, quote, value, quote}, key.endsAtZero);
        return kIniOk;
    }

    IniStatus WriteSplit(const IniEntry& key, std::string_view quote)
    {
        constexpr int32_t kNumberedName = 12;  // length of " Line0001" and the longer separator
        const std::string_view name = key.name;
        // With a limit of 80, the name "Path" and quotes, 80 - 6 - 12 = 62 characters are left for
        // each piece.
        const int32_t room = m_ini->maxLineLength - int32_t(name.size() + 2 * quote.size()) - kNumberedName;
        if (room <= 0)
            return kIniNoRoomErr;
        std::string_view rest = key.value;
        // An empty value doesn't get this far: its line is too long only because of the name, and
        // then there is no room.
        for (int32_t number = 1; !rest.empty(); number++) {
            char mark[20];
            std::snprintf(mark, sizeof mark, " Line%04d", number);
            const size_t length = PieceLength(rest, size_t(room));
            Line({name, mark, m_separator, quote, rest.substr(0, length), quote});
            rest.remove_prefix(length);
        }
        return kIniOk;
    }

    size_t PieceLength(std::string_view value, size_t room) const
    {
        if (value.size() <= room)
            return value.size();
        // Cuts behind the split character. With ";" and room 10, "aaa;bbb;ccc;ddd" gives
        // "aaa;bbb;" and then "ccc;ddd".
        for (size_t at = room; m_ini->splitChar && at > 0; at--)
            if (value[at - 1] == m_ini->splitChar && CanCut(value, at))
                return at;
        // Without a usable split character, the longest piece that can be cut is taken.
        for (size_t at = room; at > 0; at--)
            if (CanCut(value, at))
                return at;
        size_t at = room + 1;  // longer than allowed, but reads back unchanged
        while (at < value.size() && !CanCut(value, at))
            at++;
        return at;
    }

    // Returns false if the cut would be at a blank or a quote: reading removes these from the ends of a piece.
    static bool CanCut(std::string_view value, size_t at)
    {
        // Needs 0 < at < value.size(). Both kinds of quotes count, whatever the read flags are.
        // "ab cd" can't be cut at 2 or 3, next to the blank, but at 4.
        auto isTaken = [](char c) { return IsIniBlank(c) || c == '"' || c == '\''; };
        return !isTaken(value[at - 1]) && !isTaken(value[at]);
    }

    void Comments(std::string_view comments)
    {
        // Splits the comments into lines again, so that they get the same line ends as the rest.
        IniLines lines(m_writesComments ? comments : std::string_view());
        for (std::string_view line; lines.Next(&line);)
            Line({line}, lines.EndsAtZero());
    }

    void Line(std::initializer_list<std::string_view> parts, bool endsAtZero = false)
    {
        for (std::string_view part : parts)
            *m_text += part;
        *m_text += endsAtZero && m_writesComments ? std::string_view("\0", 1) : "\r\n";
    }

    const IniFile* m_ini;
    std::string* m_text;
    const bool m_writesComments;
    const std::string_view m_separator;
};

}  // namespace

IniStatus IniWriteBody(const IniFile* ini, std::string* text)
{
    return WithIniMemory(kIniMemErr, [&] { return IniWriter(ini, text).WriteAll(); });
}
