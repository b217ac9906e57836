#include "types/core/descriptors/QualifiedName.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/paths/PathRef.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include <algorithm>

const QualifiedName QualifiedName::kEmpty;
constinit const std::string QualifiedName::kNoPart;

MgErr QualifiedName::FromString(const char* text, int32_t length)
{
    return CodeOf([&] {
        std::vector<std::string> parts;  // the text may be one of ours
        std::string_view rest(text, text && length > 0 ? size_t(length) : 0);
        while (!rest.empty()) {
            size_t colon = std::min(rest.find(':'), rest.size());
            parts.emplace_back(rest.substr(0, colon));
            rest.remove_prefix(std::min(colon + 1, rest.size()));
        }
        m_parts.swap(parts);
    });
}

MgErr QualifiedName::FromLStr(const LStr* text)
{
    return FromString(text ? reinterpret_cast<const char*>(text->str) : nullptr, text ? text->cnt : 0);
}

MgErr QualifiedName::ToString(std::string& text) const
{
    return CodeOf([&] {
        text.clear();
        for (const std::string& part : m_parts)
            text.append(&part == &m_parts.front() ? "" : ":").append(part);
    });
}

MgErr QualifiedName::InsertPart(const std::string& part, int32_t index)
{
    return CodeOf([&] { m_parts.insert(m_parts.begin() + std::clamp(index, 0, GetNumParts()), std::string(part)); });
}

void QualifiedName::RemovePart(int32_t index)
{
    if (!m_parts.empty())
        m_parts.erase(m_parts.begin() + std::clamp(index, 0, GetNumParts() - 1));
}

template <class ComparePart> static int32_t CompareParts(const QualifiedName& a, const QualifiedName& b, ComparePart compare)
{
    for (int32_t i = 0; i < std::min(a.GetNumParts(), b.GetNumParts()); i++)
        if (int32_t order = compare(a.GetPart(i), b.GetPart(i)))
            return order;
    return a.GetNumParts() - b.GetNumParts();
}

int32_t QualifiedName::Compare(const QualifiedName& other) const
{
    if (EqualsExact(other))  // as nearly all that are equal, and much sooner found out
        return 0;
    return CompareParts(*this, other, [](const std::string& a, const std::string& b) { return PathRef::CompareStrings(a, b, kIgnoreCase); });
}

int32_t QualifiedName::CompareExact(const QualifiedName& other) const
{
    return CompareParts(*this, other, [](const std::string& a, const std::string& b) {
        int order = a.compare(b);
        return order < 0 ? -1 : order > 0;
    });
}

bool QualifiedName::EqualsPrefix(const QualifiedName& other, int32_t count) const
{
    if (count > GetNumParts() || count > other.GetNumParts())
        return false;
    for (int32_t i = 0; i < count; i++)
        if (!PathRef::StringsEqual(GetPart(i), other.GetPart(i), kIgnoreCase))
            return false;
    return true;
}

MgErr QualifiedName::Flatten(JQDataWriter* writer) const
{
    writer->WriteI32(GetNumParts());
    for (const std::string& part : m_parts)
        writer->WritePStrFromNarrow(part, 1);
    return writer->GetError();
}

MgErr QualifiedName::UnFlatten(JQDataReader* reader)
{
    MgErr err = CodeOf([&] {
        for (int32_t count = reader->ReadI32(); count > 0 && !reader->GetError(); count--) {
            reader->ReadPStrAsNarrow(&m_parts.emplace_back(), 1);
            if (reader->GetError())
                m_parts.pop_back();
        }
        if (const auto& library = reader->GetDataOptions()->renamed)
            library->TakeNameOfToday(this);
    });
    return err ? err : reader->GetError();
}

int32_t QualifiedName::FlatSize() const
{
    int32_t size = 4;
    for (const std::string& part : m_parts)
        size += 1 + int32_t(std::min<size_t>(part.size(), 255));
    return size;
}

DebugStream& operator<<(DebugStream& stream, const QualifiedName& name)
{
    std::string text;
    (void)name.ToString(text);  // without memory the text is empty
    return stream << "[QualifiedName \"" << text.c_str() << "\"]";
}
