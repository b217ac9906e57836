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
    explicit Guid(const WString& text);  // exception::BadGuidString

    void create();  // becomes a new one
    WString toString() const;
    const JQGuidType& value() const { return m_value; }

    // The order of the bytes, which is that of the texts too.
    friend std::strong_ordering operator<=>(const Guid& a, const Guid& b)
    {
        return std::memcmp(&a.m_value, &b.m_value, sizeof(JQGuidType)) <=> 0;
    }
    friend bool operator==(const Guid& a, const Guid& b) { return (a <=> b) == 0; }

private:
    JQGuidType m_value{};
};

// 1 and the null GUID for a text that doesn't have 38 characters; exception::BadGuidString for any other
// that isn't a GUID, which leaves the result as it was.
int32_t ParseGuidString(OrNull<const char16_t*> textOrNone, JQGuidType* guid);

}  // namespace fq::hyx
