// The name of something that can be linked, with the names of its owners before it: "Library.lib:Class:Unit".
#pragma once
#include "core/Types.h"
#include <string>
#include <string_view>
#include <vector>

class DebugStream;
class JQDataReader;
class JQDataWriter;

class QualifiedName {
public:
    static const QualifiedName kEmpty;

    QualifiedName() = default;
    explicit QualifiedName(const char* part) : m_parts{part} {}
    explicit QualifiedName(const std::string& part) : m_parts{part} {}

    // Replaces the name by the parts of a text, which colons separate; one at its end adds none.
    MgErr FromString(const char* text, int32_t length);
    MgErr FromString(const std::string& text) { return FromString(text.data(), int32_t(text.size())); }
    MgErr FromLStr(const LStr* text);  // null: the empty name
    MgErr ToString(std::string& text) const;
    void Clear() { m_parts.clear(); }

    int32_t GetNumParts() const { return int32_t(m_parts.size()); }
    const std::string& GetPart(int32_t index) const  // empty for an index outside
    {
        return uint32_t(index) < m_parts.size() ? m_parts[size_t(index)] : kNoPart;
    }
    const std::string& GetLastPart() const { return GetPart(GetNumParts() - 1); }
    MgErr InsertPart(const std::string& part, int32_t index);  // at the nearest end for an index outside
    void RemovePart(int32_t index);                            // the last one for an index beyond it

    // Negative, 0 or positive; the first ignores the case of letters.
    int32_t Compare(const QualifiedName& other) const;
    int32_t CompareExact(const QualifiedName& other) const;
    bool Equals(const QualifiedName& other) const { return GetNumParts() == other.GetNumParts() && Compare(other) == 0; }
    bool EqualsExact(const QualifiedName& other) const { return m_parts == other.m_parts; }
    bool EqualsPrefix(const QualifiedName& other, int32_t count) const;

    // A count and Pascal strings. Reading appends to the parts that are there.
    MgErr Flatten(JQDataWriter* writer) const;
    MgErr UnFlatten(JQDataReader* reader);
    int32_t FlatSize() const;

private:
    static const std::string kNoPart;

    std::vector<std::string> m_parts;
};
DebugStream& operator<<(DebugStream& stream, const QualifiedName& name);
