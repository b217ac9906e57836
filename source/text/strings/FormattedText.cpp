/*
 * Formats into a 512-byte member buffer first. A text that doesn't fit is measured with a null
 * buffer and formatted again into allocated memory, which the destructor frees.
 */
#include "text/strings/FormattedText.h"
#include "core/memory/MemoryManager.h"
#include "text/strings/CString.h"
#include "text/strings/StringFmtPrint.h"

FormattedText::FormattedText(const char* format, va_list args) : m_text(m_short)
{
    int32_t formatLength = StrLen(format);
    va_list again;
    // Reading a va_list uses it up, so the passes before the last one work on copies.
    va_copy(again, args);
    m_length = SPrintfv(m_short, sizeof m_short, format, formatLength, again);
    va_end(again);
    if (m_length < int32_t(sizeof m_short))
        return;

    va_copy(again, args);
    int32_t wanted = SPrintfv(nullptr, 0, format, formatLength, again);
    va_end(again);
    m_text = static_cast<uint8_t*>(DSNewPtr(uint32_t(wanted)));
    m_error = m_text ? kNoErr : kMemErr;
    m_length = m_text ? SPrintfv(m_text, wanted, format, formatLength, args) : 0;
}

FormattedText::~FormattedText()
{
    if (m_text != m_short)
        DSDisposePtr(m_text);
}
