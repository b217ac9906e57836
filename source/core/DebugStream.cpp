#include "core/DebugStream.h"
#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>

static constinit DbgOutputHandler gHandler = nullptr;

DebugStream::DebugStream(const char* fileOrNone, int32_t lineOrNone, const char* rcsidOrNone, _DebugOutputLevel severity)
    : m_file(fileOrNone), m_line(lineOrNone), m_rcsid(rcsidOrNone), m_severity(severity), m_cursor(m_text), m_end(m_text + sizeof m_text - 1)
{
    m_text[0] = 0;
}

DebugStream& DebugStream::AppendRange(OrNull<const void*> begin, OrNull<const void*> end)
{
    if (!begin || !end)
        return *this;
    auto from = static_cast<const char*>(begin);
    size_t count = std::min(static_cast<const char*>(end) - from, m_end - m_cursor);
    std::memcpy(m_cursor, from, count);
    m_cursor += count;
    *m_cursor = 0;
    return *this;
}

DebugStream& DebugStream::operator<<(char c) { return AppendRange(&c, &c + 1); }

DebugStream& DebugStream::operator<<(OrNull<const char*> text)
{
    return text ? AppendRange(text, text + strnlen(text, m_end - m_cursor)) : *this;
}

DebugStream& DebugStream::operator<<(OrNull<const LStr*> text)
{
    return text && text->cnt > 0 ? AppendRange(text->str, text->str + text->cnt) : *this;
}

DebugStream& DebugStream::operator<<(OrNull<LStrHandle> text) { return text ? *this << *text : *this; }

DebugStream& DebugStream::AppendFormatted(const char* format, ...)
{
    char text[256];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    return *this << text;
}

DebugStream& DebugStream::operator<<(const void* pointer) { return AppendFormatted("%p", pointer); }
DebugStream& DebugStream::operator<<(unsigned int value) { return AppendFormatted("%u", value); }
DebugStream& DebugStream::operator<<(unsigned short value) { return AppendFormatted("%u", value); }
DebugStream& DebugStream::operator<<(unsigned char value) { return AppendFormatted("%u", value); }
DebugStream& DebugStream::operator<<(int value) { return AppendFormatted("%d", value); }
DebugStream& DebugStream::operator<<(short value) { return AppendFormatted("%d", value); }
DebugStream& DebugStream::operator<<(const DbgFmtToDebugStream& value) { return value.ToDebugStream(*this); }

void DebugStream::Emit() { DbgOutput(m_file, m_line, m_rcsid, m_severity, m_text); }

DebugStream& DbgFmtPtr::ToDebugStream(DebugStream& stream) const
{
    return stream << DbgFmtHex(unsigned(reinterpret_cast<uintptr_t>(m_value)));
}

DebugStream& DbgFmtQuadChar::ToDebugStream(DebugStream& stream) const
{
    for (int shift = 24; shift >= 0; shift -= 8) {
        char c = char(m_code >> shift);
        stream << (c < 32 || c == 127 ? ' ' : c);
    }
    return stream;
}

DebugStream& DbgFmtCStr::ToDebugStream(DebugStream& stream) const { return stream << m_text; }

DebugStream& DbgFmtPStr::ToDebugStream(DebugStream& stream) const
{
    return m_text ? stream.AppendRange(m_text + 1, m_text + 1 + m_text[0]) : stream;
}

bool FormatHasOneConversion(OrNull<const char*> format)
{
    int conversions = 0;
    for (const char* at = format; at && *at && conversions < 2; at++) {
        if (*at != '%')
            continue;
        if (at[1] == '%')
            at++;
        else
            conversions++;
    }
    return conversions == 1;
}

template <class T> DebugStream& DbgFmtType<T>::ToDebugStream(DebugStream& stream) const
{
    if (!FormatHasOneConversion(m_format))
        return stream << "__DbgFmtType: Bad Format__";
    char text[32];
    snprintf(text, sizeof text, m_format, m_value);
    return stream << text;
}
template class DbgFmtType<int>;
template class DbgFmtType<unsigned int>;

void SetDbgOutputHandler(OrNull<DbgOutputHandler> handler) { gHandler = handler; }

void DbgOutput(const char* fileOrNone, int32_t lineOrNone, const char* rcsidOrNone, _DebugOutputLevel severity, const char* text)
{
    if (gHandler) {
        try {
            gHandler(fileOrNone, lineOrNone, rcsidOrNone, severity, text);
        } catch (const std::bad_alloc&) {
            // Without memory the report is lost. Reports can come from any thread in any state, so they must not throw.
        }
        return;
    }
    if (severity >= kDWarn) {
        char message[1024];
        snprintf(message, sizeof message, "%s(%d): %s", fileOrNone, lineOrNone, text);
        fputs(message, stderr);
    }
    if (severity == kDAbort)
        abort();
}
