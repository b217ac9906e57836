// GUIDs and their text, "{01234567-89AB-CDEF-0123-456789ABCDEF}".
#pragma once
#include "core/JQGuid.h"
#include "hyx/StringBase.h"
#include <cstring>

namespace fq::hyx {

class Guid {
public:
    Guid() = default;  // the null GUID
    explicit Guid(const JQGuidType& value) : m_value(value) {}
    explicit Guid(const WString& text);  // throws exception::BadGuidString

    void create();  // replaces the value by a new GUID
    WString toString() const;
    const JQGuidType& value() const { return m_value; }

    // Compares byte by byte, which gives the same order as comparing the texts.
    friend std::strong_ordering operator<=>(const Guid& a, const Guid& b)
    {
        return std::memcmp(&a.m_value, &b.m_value, sizeof(JQGuidType)) <=> 0;
    }
    friend bool operator==(const Guid& a, const Guid& b) { return (a <=> b) == 0; }

private:
    JQGuidType m_value{};
};

// Reads a GUID from text. A text that doesn't have 38 characters gives the null GUID and returns 1. Throws
// exception::BadGuidString if a text of 38 characters isn't a GUID; *guid is unchanged then.
int32_t ParseGuidString(OrNull<const char16_t*> textOrNone, JQGuidType* guid);

}  // namespace fq::hyx
