#include "types/core/descriptors/QualifiedName.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/paths/PathRef.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include <algorithm>

const QualifiedName QualifiedName::kEmpty;
constinit const std::string QualifiedName::kNoPart;

MgErr QualifiedName::FromString(OrNull<const char*> text, int32_t length)
{
    return CodeOf([&] {
        QualifiedName parts;  // `text` may point into this name
        std::string_view rest(text, text && length > 0 ? size_t(length) : 0);
        while (!rest.empty()) {
            size_t colon = std::min(rest.find(':'), rest.size());
            parts.AppendPart() = rest.substr(0, colon);
            rest.remove_prefix(std::min(colon + 1, rest.size()));
        }
        *this = std::move(parts);
    });
}

MgErr QualifiedName::FromLStr(OrNull<const LStr*> text)
{
    return FromString(text ? reinterpret_cast<const char*>(text->str) : nullptr, text ? text->cnt : 0);
}

MgErr QualifiedName::ToString(std::string& text) const
{
    return CodeOf([&] {
        text.clear();
        for (int32_t i = 0; i < GetNumParts(); i++)
            text.append(i ? ":" : "").append(GetPart(i));
    });
}

MgErr QualifiedName::InsertPart(const std::string& partOrNone, ListPosition position)
{
    return CodeOf([&] {
        std::string added(partOrNone);  // a copy, because the part may be one of this name's own
        if (m_hasParts && position > 0) {
            m_others.insert(m_others.begin() + std::min(position, GetNumParts()) - 1, std::move(added));
            return;
        }
        if (m_hasParts) {
            m_others.emplace(m_others.begin());
            m_others.front().swap(m_first);
        }
        m_first.swap(added);
        m_hasParts = true;
    });
}

std::string& QualifiedName::AppendPart()
{
    return std::exchange(m_hasParts, true) ? m_others.emplace_back() : m_first;
}

void QualifiedName::RemovePart(ListPosition index)
{
    const int32_t last = GetNumParts() - 1;
    if (last <= 0)
        return Clear();
    index = std::clamp(index, 0, last);
    if (!index)
        m_first.swap(m_others.front());
    m_others.erase(m_others.begin() + std::max(index - 1, 0));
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
    if (EqualsExact(other))  // much faster, and true for nearly all equal names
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
    for (int32_t i = 0; i < GetNumParts(); i++)
        writer->WritePStrFromNarrow(GetPart(i), 1);
    return writer->GetError();
}

MgErr QualifiedName::UnFlatten(JQDataReader* reader)
{
    MgErr err = CodeOf([&] {
        for (int32_t count = reader->ReadI32(); count > 0 && !reader->GetError(); count--) {
            reader->ReadPStrAsNarrow(&AppendPart(), 1);
            if (reader->GetError())
                RemovePart(INT32_MAX);
        }
        if (const auto& library = reader->GetDataOptions()->renamed)
            library->TakeNameOfToday(this);
    });
    return err ? err : reader->GetError();
}

int32_t QualifiedName::FlatSize() const
{
    int32_t size = 4;
    for (int32_t i = 0; i < GetNumParts(); i++)
        size += 1 + int32_t(std::min<size_t>(GetPart(i).size(), 255));
    return size;
}

DebugStream& operator<<(DebugStream& stream, const QualifiedName& name)
{
    std::string text;
    (void)name.ToString(text);  // without memory the text remains empty
    return stream << "[QualifiedName \"" << text.c_str() << "\"]";
}
