// The name of something that can be linked, with the names of its owners before it: "Library.lib:Class:Unit".
#pragma once
#include "core/Types.h"
#include <string>
#include <string_view>
#include <utility>
#include <vector>

class DebugStream;
class JQDataReader;
class JQDataWriter;

class QualifiedName {
public:
    static const QualifiedName kEmpty;

    QualifiedName() = default;
    explicit QualifiedName(const char* part) : m_first(part), m_hasParts(true) {}
    explicit QualifiedName(const std::string& part) : m_first(part), m_hasParts(true) {}
    QualifiedName(const QualifiedName&) = default;
    QualifiedName(QualifiedName&& other) noexcept
        : m_first(std::move(other.m_first)), m_others(std::move(other.m_others)), m_hasParts(other.m_hasParts)
    {
        other.Clear();
    }
    QualifiedName& operator=(const QualifiedName& other) { return *this = QualifiedName(other); }
    QualifiedName& operator=(QualifiedName&& other) noexcept
    {
        m_first.swap(other.m_first);
        m_others.swap(other.m_others);
        std::swap(m_hasParts, other.m_hasParts);
        return *this;
    }

    // Replaces the name by the parts of a text, which colons separate; one at its end adds none.
    MgErr FromString(OrNull<const char*> text, int32_t length);
    MgErr FromString(const std::string& text) { return FromString(text.data(), int32_t(text.size())); }
    MgErr FromLStr(OrNull<const LStr*> text);  // null: the empty name
    MgErr ToString(std::string& text) const;
    void Clear()
    {
        m_first.clear();
        m_others.clear();
        m_hasParts = false;
    }

    int32_t GetNumParts() const { return m_hasParts + int32_t(m_others.size()); }
    const std::string& GetPart(int32_t index) const  // empty for an index outside
    {
        return !index ? m_first : uint32_t(index) <= m_others.size() ? m_others[size_t(index) - 1] : kNoPart;
    }
    const std::string& GetLastPart() const { return m_others.empty() ? m_first : m_others.back(); }
    MgErr InsertPart(const std::string& partOrNone, ListPosition position);  // at the nearest end for an index outside
    void RemovePart(ListPosition index);                       // the last one for an index beyond it

    // Negative, 0 or positive; the first ignores the case of letters.
    int32_t Compare(const QualifiedName& other) const;
    int32_t CompareExact(const QualifiedName& other) const;
    bool Equals(const QualifiedName& other) const { return GetNumParts() == other.GetNumParts() && Compare(other) == 0; }
    bool EqualsExact(const QualifiedName& other) const { return m_hasParts == other.m_hasParts && m_first == other.m_first && m_others == other.m_others; }
    bool EqualsPrefix(const QualifiedName& other, int32_t count) const;

    // A count and Pascal strings. Reading appends to the parts that are there.
    MgErr Flatten(JQDataWriter* writer) const;
    MgErr UnFlatten(JQDataReader* reader);
    int32_t FlatSize() const;

private:
    static const std::string kNoPart;

    std::string& AppendPart();

    // Most names have one part, and need no memory but their own.
    std::string m_first;                // empty without parts
    std::vector<std::string> m_others;
    bool m_hasParts = false;
};
DebugStream& operator<<(DebugStream& stream, const QualifiedName& name);
