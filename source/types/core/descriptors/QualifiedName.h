// The name of something that can be linked, preceded by the names of its owners: "Library.lib:Class:Unit".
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

    // Replaces the name by the parts of a text, which are separated by colons. A colon at the end adds no empty part.
    MgErr FromString(OrNull<const char*> text, int32_t length);
    MgErr FromString(const std::string& text) { return FromString(text.data(), int32_t(text.size())); }
    MgErr FromLStr(OrNull<const LStr*> text);  // null gives the empty name
    MgErr ToString(std::string& text) const;
    void Clear()
    {
        m_first.clear();
        m_others.clear();
        m_hasParts = false;
    }

    int32_t GetNumParts() const { return m_hasParts + int32_t(m_others.size()); }
    const std::string& GetPart(int32_t index) const  // returns an empty string if there is no such part
    {
        return !index ? m_first : uint32_t(index) <= m_others.size() ? m_others[size_t(index) - 1] : kNoPart;
    }
    const std::string& GetLastPart() const { return m_others.empty() ? m_first : m_others.back(); }
    // An index beyond either end inserts the part at that end.
    MgErr InsertPart(const std::string& partOrNone, ListPosition position);
    // An index beyond the last part removes the last part.
    void RemovePart(ListPosition index);

    // Return a negative number, 0 or a positive number. Compare ignores upper and lower case, CompareExact doesn't.
    int32_t Compare(const QualifiedName& other) const;
    int32_t CompareExact(const QualifiedName& other) const;
    bool Equals(const QualifiedName& other) const { return GetNumParts() == other.GetNumParts() && Compare(other) == 0; }
    bool EqualsExact(const QualifiedName& other) const { return m_hasParts == other.m_hasParts && m_first == other.m_first && m_others == other.m_others; }
    bool EqualsPrefix(const QualifiedName& other, int32_t count) const;

    // The flattened form is a count followed by Pascal strings. UnFlatten appends to the parts that the name already
    // has.
    MgErr Flatten(JQDataWriter* writer) const;
    MgErr UnFlatten(JQDataReader* reader);
    int32_t FlatSize() const;

private:
    static const std::string kNoPart;

    std::string& AppendPart();

    // Most names have only one part. It is stored here, so that they need no memory for a list.
    std::string m_first;                // empty if there are no parts
    std::vector<std::string> m_others;
    bool m_hasParts = false;
};
DebugStream& operator<<(DebugStream& stream, const QualifiedName& name);
