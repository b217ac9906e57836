// The syntax of numbers, for text in memory and for byte streams. Only the functions that read
// numbers need this file. Each Skip function moves the cursor behind the part that its name states,
// or leaves it unchanged if that part is missing.
#pragma once
#include "text/streams/ByteStream.h"

class TextCursor {
public:
    TextCursor(const void* textToKeep, int32_t length)
        : m_start(static_cast<const uint8_t*>(textToKeep)), m_at(m_start), m_end(m_start + (length > 0 ? length : 0))
    {
    }
    int32_t Peek() const { return m_at < m_end ? *m_at : -1; }  // -1 at the end
    void Next() { ++m_at; }
    int32_t Position() const { return int32_t(m_at - m_start); }
    void MoveTo(int32_t position) { m_at = m_start + position; }
    const uint8_t* At(int32_t position) const { return m_start + position; }
    bool IsAtEnd() const { return m_at == m_end; }
    int32_t Left() const { return int32_t(m_end - m_at); }

private:
    const uint8_t* m_start;
    const uint8_t* m_at;
    const uint8_t* m_end;
};

class StreamCursor {
public:
    StreamCursor(ByteStreamIterator& at, int32_t length) : m_at(at), m_length(length) {}
    int32_t Peek() const { return m_position < m_length ? *m_at : -1; }  // -1 at length; 0 if the stream ends before that
    void Next()
    {
        ++m_at;
        ++m_position;
    }
    int32_t Position() const { return m_position; }
    void MoveTo(int32_t position)
    {
        m_at += position - m_position;
        m_position = position;
    }

private:
    ByteStreamIterator& m_at;
    int32_t m_length;
    int32_t m_position = 0;
};

inline bool IsDecimalDigit(int32_t charOrEnd) { return charOrEnd >= '0' && charOrEnd <= '9'; }

template <class Cursor> void SkipBlanks(Cursor& cursor)
{
    while (cursor.Peek() == ' ')
        cursor.Next();
}

template <class Cursor> bool SkipCharacter(Cursor& cursor, int32_t c)
{
    bool found = cursor.Peek() == c;
    if (found)
        cursor.Next();
    return found;
}

// Returns the sign, or 0.
template <class Cursor> char SkipSign(Cursor& cursor)
{
    return SkipCharacter(cursor, '-') ? '-' : SkipCharacter(cursor, '+') ? '+' : 0;
}

// Ignores the case of letters in the text; the word must be given in small letters.
template <class Cursor> bool SkipWord(Cursor& cursor, const char* lowerCaseText)
{
    int32_t start = cursor.Position();
    for (; *lowerCaseText; lowerCaseText++, cursor.Next())
        if ((cursor.Peek() | 0x20) != *lowerCaseText) {
            cursor.MoveTo(start);
            return false;
        }
    return true;
}

template <class Cursor> bool SkipDigits(Cursor& cursor)
{
    bool found = IsDecimalDigit(cursor.Peek());
    while (IsDecimalDigit(cursor.Peek()))
        cursor.Next();
    return found;
}

// Skips digits, which may contain a decimal point.
template <class Cursor> bool SkipDecimal(Cursor& cursor, uint8_t decimalPoint)
{
    int32_t start = cursor.Position();
    bool found = SkipDigits(cursor);
    if (SkipCharacter(cursor, decimalPoint))
        found |= SkipDigits(cursor);
    if (!found)
        cursor.MoveTo(start);
    return found;
}

template <class Cursor> void SkipExponent(Cursor& cursor)
{
    int32_t start = cursor.Position();
    if (!SkipWord(cursor, "e"))
        return;
    SkipBlanks(cursor);
    SkipSign(cursor);
    SkipBlanks(cursor);
    if (!SkipDigits(cursor))
        cursor.MoveTo(start);
}

// Skips a whole real number and the blanks in front of it.
template <class Cursor> bool SkipRealNumber(Cursor& cursor, uint8_t decimalPoint, char* sign)
{
    int32_t start = cursor.Position();
    SkipBlanks(cursor);
    *sign = SkipSign(cursor);
    SkipBlanks(cursor);
    if (SkipWord(cursor, "inf") || (!*sign && SkipWord(cursor, "nan")))
        return true;
    if (SkipDecimal(cursor, decimalPoint)) {
        SkipExponent(cursor);
        return true;
    }
    cursor.MoveTo(start);
    return false;
}
