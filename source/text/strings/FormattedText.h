// Formatted text that is to be stored in a string. It is formatted in a buffer of its own first,
// because the arguments may point into that same string, which moves when it grows.
#pragma once
#include "core/Types.h"
#include <cstdarg>

class FormattedText {
public:
    FormattedText(const char* format, va_list args);
    ~FormattedText();
    FormattedText(const FormattedText&) = delete;
    FormattedText& operator=(const FormattedText&) = delete;

    MgErr Error() const { return m_error; }  // after kMemErr there is no text
    const uint8_t* Text() const { return m_text; }
    int32_t Length() const { return m_length; }

private:
    MgErr m_error = kNoErr;
    uint8_t* m_text;
    int32_t m_length;
    uint8_t m_short[512];  // most texts fit in here, and are then formatted only once
};
