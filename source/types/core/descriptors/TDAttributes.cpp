#include "types/core/descriptors/TDAttributes.h"
#include "files/paths/PathFunctions.h"
#include "text/strings/PString.h"
#include "text/strings/StringUtils.h"
#include "types/core/descriptors/Dictionary.h"
#include "types/core/saved/FlatTypeCache.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/core/descriptors/TDUtilities.h"
#include <algorithm>

// Last version in which a typedef's name was saved as a single padded Pascal string.
static constexpr uint32_t kLastPlainTypedefVersion = 0x08006015;

// -- Labels

ConstPStr TDNameImp::GetLabel() const { return m_label.empty() ? nullptr : reinterpret_cast<ConstPStr>(m_label.data()); }

MgErr TDNameImp::SetLabel(OrNull<const uint8_t*> text, int32_t length)
{
    ClearHash();
    m_label.clear();
    if (!text || length <= 0)
        return kNoErr;
    length = std::min(length, 255);
    m_label.push_back(char(length));
    m_label.append(reinterpret_cast<const char*>(text), size_t(length));
    return kNoErr;
}

MgErr TDNameImp::GetLabelAsString(std::string* text) const
{
    if (!text)
        return kArgErr;
    text->assign(m_label, m_label.empty() ? 0 : 1);
    return kNoErr;
}

uint32_t TDNameImp::ComputeHashValue() const { return TDHashPStr(GetLabel()); }

bool TDNameImp::IsSameAs(const TDAttributeImp& other) const
{
    return &other == this || (other.IsNameAttribute() && static_cast<const TDNameImp&>(other).m_label == m_label);
}

int32_t TDNameImp::CmpTD(const TDNameImp* other) const
{
    return m_label == other->m_label ? 0 : m_label.empty() || other->m_label.empty() ? 1 : 2;
}

int32_t TDNameImp::CompareForSorting(const TDNameImp* other) const
{
    return m_label.empty() ? -1 : other->m_label.empty() ? 1 : PStrCmp(GetLabel(), other->GetLabel());
}

// A label without text still takes up its place in a record, because readers expect one there.
MgErr TDNameImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter*, OrNull<int32_t*>) const
{
    *size += int32_t(std::max<size_t>(m_label.size(), 1) + 1) & ~1;
    return kNoErr;
}

MgErr TDNameImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    static constexpr uint8_t kEmpty[1] = {0};
    writer->WritePStr(m_label.empty() ? kEmpty : GetLabel(), 2);
    return writer->GetError();
}

MgErr TDNameImp::ConstructAttr(TDDataReader* reader)
{
    uint8_t label[256];
    reader->ReadPStr(label, 2);
    return SetLabel(label + 1, label[0]);
}

TDNameImpPtr TDNameImp::CloneOrCheckOut() const
{
    TDNameImpPtr copy = new TDNameImp;
    copy->m_label = m_label;
    return copy;
}

TDNameImpPtr TDNameImp::CheckIn() const { return CheckInAttribute(GNameDictionary(), *this); }

TDRName::TDRName(const TDNameImpPtr& nameOrNone) : m_name(nameOrNone ? nameOrNone->CheckIn() : nullptr) {}
TDRName::TDRName(OrNull<const char*> text)
{
    if (text && text[0])
        m_name = TDNameImp(reinterpret_cast<const uint8_t*>(text), StrLen(text)).CheckIn();
}

ConstPStr TDRName::GetLabel() const { return m_name && m_name->GetLabel() ? m_name->GetLabel() : gEmptyTDName; }

// -- Typedefs

MgErr TDTypedefImp::SetQualifiedName(const QualifiedName& name)
try {
    m_qualifiedName = name;
    ClearHash();
    return kNoErr;
} catch (const std::bad_alloc&) {
    return kMemErr;
}

void TDTypedefImp::SetFlags(int32_t flags)
{
    m_flags = flags;
    ClearHash();
}

void TDTypedefImp::SetPath(OrNull<ConstPath> path)
{
    m_hasPath = path;
    m_path = path ? *path : PathRef();
    ClearHash();
}

uint32_t TDTypedefImp::ComputeHashValue() const
{
    uint32_t hash = uint32_t(m_qualifiedName.GetNumParts()) + uint32_t(m_flags) + m_hasPath;
    for (int32_t i = 0; i < m_qualifiedName.GetNumParts(); i++)
        hash += TDHashStdString(m_qualifiedName.GetPart(i));
    return hash;
}

bool TDTypedefImp::IsSameAs(const TDAttributeImp& other) const
{
    if (&other == this)
        return true;
    if (!other.IsTypedefAttribute())
        return false;
    const auto& typedefAttr = static_cast<const TDTypedefImp&>(other);
    return m_flags == typedefAttr.m_flags && m_hasPath == typedefAttr.m_hasPath &&
           m_qualifiedName.EqualsExact(typedefAttr.m_qualifiedName) && (!m_hasPath || FPathCmp(&m_path, &typedefAttr.m_path) == 0);
}

uint32_t TDTypedefImp::CmpTD(const TDTypedefImp* other, CmpFlags flags) const
{
    bool flagsDiffer = !(flags & kCmpNoTypedefFlags) && m_flags != other->m_flags;
    return flagsDiffer || m_qualifiedName.Compare(other->m_qualifiedName) ? kDiffType : 0;
}

int32_t TDTypedefImp::CompareForSorting(const TDTypedefImp* other) const
{
    return m_flags != other->m_flags ? m_flags < other->m_flags ? -1 : 1 : m_qualifiedName.CompareExact(other->m_qualifiedName);
}

MgErr TDTypedefImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter*, OrNull<int32_t*>) const
{
    *size += 8 + m_qualifiedName.FlatSize();  // includes the type code word, the inner size field and the flags
    return kNoErr;
}

MgErr TDTypedefImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    writer->WriteI32(m_flags);
    return m_qualifiedName.Flatten(writer);
}

MgErr TDTypedefImp::ConstructAttr(TDDataReader* reader)
{
    QualifiedName name;
    MgErr err = kNoErr;
    SetFlags(reader->ReadI32());
    if (reader->GetVersion() > kLastPlainTypedefVersion) {
        err = name.UnFlatten(reader);
    } else {
        std::string text;
        reader->ReadPStrAsNarrow(&text, 2);
        err = reader->GetError() ? reader->GetError() : name.InsertPart(text, INT32_MAX);
    }
    return err ? err : SetQualifiedName(name);
}

void TDTypedefImp::ConvertTDIndicesToTDImpPtrs(FlatDataCacheHelper* cursor) const
{
    QualifiedName name;
    cursor->Skip(4);
    (void)name.UnFlatten(cursor);  // the cursor keeps the error
}

TDTypedefImpPtr TDTypedefImp::CloneOrCheckOut() const
{
    TDTypedefImpPtr copy = new TDTypedefImp(m_flags);
    copy->SetPath(GetPath());
    return copy->SetQualifiedName(m_qualifiedName) ? nullptr : copy;
}

TDTypedefImpPtr TDTypedefImp::CheckIn() const { return CheckInAttribute(GTypedefDictionary(), *this); }

TDWTypedef::TDWTypedef(const QualifiedName& name, int32_t flags) : m_typedef(new TDTypedefImp(flags))
{
    if (m_typedef->SetQualifiedName(name))
        throw std::bad_alloc();
}

MgErr TDWTypedef::SetFlags(int32_t flags) { return m_typedef ? m_typedef->SetFlags(flags), kNoErr : kFailureErr; }
MgErr TDWTypedef::SetQualifiedName(const QualifiedName& name) { return m_typedef ? m_typedef->SetQualifiedName(name) : kFailureErr; }
MgErr TDWTypedef::SetPath(OrNull<ConstPath> path) { return m_typedef ? m_typedef->SetPath(path), kNoErr : kFailureErr; }
TDRTypedef::TDRTypedef(const TDWTypedef& sourceOrNone) : m_typedef(sourceOrNone.GetImpPtr() ? sourceOrNone.GetImpPtr()->CheckIn() : nullptr) {}
