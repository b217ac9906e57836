#include "types/kinds/refnums/TDSessionDAZu.h"
#include "core/JQExcept.h"
#include "text/strings/CString.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/kinds/refnums/RefnumServices.h"
#include <algorithm>

static const TDUserDefinedDAZuImp& UserDefined(const TDOMIdImp& id) { return static_cast<const TDUserDefinedDAZuImp&>(id); }

static bool SameName(OrNull<const char*> a, OrNull<const char*> b) { return !StrCaseCmp(a ? a : "", b ? b : ""); }

// Sessions of instruments

void TDIOOMIdImp::Accept(ITDVisitor* visitor) { OMIdAcceptAs<TDRIOOMId, TDWIOOMId>(this, visitor); }

uint32_t TDIOOMIdImp::DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags flags) const
{
    const auto& id = static_cast<const TDIOOMIdImp&>(*other);
    if (HasSameClassName(id))
        return CmpTagsOfInstruments(id, flags);
    const TDROMId own(this), others(other);
    IObjectManagerForTDCore* const manager = gObjectManagerForTDCore;
    const bool related = flags & kDAZuAllowRelated && manager->OMProviderExists(own) && manager->OMProviderExists(others) &&
                         manager->OMIsParent(own, others);
    return related ? kDiffConvert : kDiffClass;
}

// User-defined refnums

TDUserDefinedDAZuImp::TDUserDefinedDAZuImp(UserDefinedRefnumKind kind, OrNull<const char*> kindName,
                                           OrNull<const char*> className) : TDIOBaseDAZuImp(kind, className)
{
    if (kindName)
        m_kindName = kindName;
}

MgErr TDUserDefinedDAZuImp::SetUDKindName(OrNull<const char*> name)
{
    ClearHash();
    return CodeOf([&] { m_kindName = name ? std::optional<std::string>(name) : std::nullopt; });
}

uint32_t TDUserDefinedDAZuImp::ComputeHashValue() const { return TDIOBaseDAZuImp::ComputeHashValue() + TDHashCStr(GetUDKindName()); }

bool TDUserDefinedDAZuImp::IsSameAs(const TDOMIdImp& other) const
{
    return TDIOBaseDAZuImp::IsSameAs(other) && m_kindName == UserDefined(other).m_kindName;
}

int32_t TDUserDefinedDAZuImp::CompareForSorting(const TDOMIdImp* other) const
{
    if (const int32_t order = TDIOBaseDAZuImp::CompareForSorting(other))
        return order;
    const std::optional<std::string>& others = UserDefined(*other).m_kindName;
    return (m_kindName > others) - (m_kindName < others);
}

void TDUserDefinedDAZuImp::Accept(ITDVisitor* visitor) { OMIdAcceptAs<TDRUserDefinedDAZu, TDWUserDefinedDAZu>(this, visitor); }

MgErr TDUserDefinedDAZuImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const
{
    const MgErr err = TDIOBaseDAZuImp::GetFlatSizeForSaving(size, writer);
    *size += (std::min<size_t>(m_kindName ? m_kindName->size() : 0, 255) + 2) & ~1;
    return err;
}

MgErr TDUserDefinedDAZuImp::FlattenDAZuPartsForSaving(TDDataWriter* writer) const
{
    if (const MgErr err = TDIOBaseDAZuImp::FlattenDAZuPartsForSaving(writer))
        return err;
    writer->WritePStrFromNarrow(m_kindName.value_or(""), 2);
    return kNoErr;
}

MgErr TDUserDefinedDAZuImp::ConstructDAZu(TDDataReader* reader)
{
    if (const MgErr err = TDIOBaseDAZuImp::ConstructDAZu(reader))
        return err;
    std::string name;
    reader->ReadPStrAsNarrow(&name, 2);
    return SetUDKindName(name.c_str());
}

// Compares the classes of two refnums that have the same kind name.
uint32_t TDUserDefinedDAZuImp::CmpClasses(const TDUserDefinedDAZuImp& other, DAZuCmpFlags flags) const
{
    const char *const own = GetIOClassName(), *const others = other.GetIOClassName();
    if (!own || !others || HasSameClassName(other))
        return 0;
    if (flags & kDAZuClassesOnly)
        return kDiffClass;
    const TDROMId id(this), otherId(&other);
    const int32_t match = gObjectManagerForTDCore->OMMatchExactTD(id);
    const bool hasRelations = match == kMatchFamily || match == kMatchParents;
    if (!hasRelations || !gObjectManagerForTDCore->DAZuGenIsParentChild(id, otherId) || !*own != !*others)
        return kDiffClass;
    if (match == kMatchFamily)
        return 0;
    return flags & kDAZuAllowRelated && gObjectManagerForTDCore->OMIsParent(id, otherId) ? kDiffConvert : kDiffClass;
}

uint32_t TDUserDefinedDAZuImp::DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags flags) const
{
    static constexpr uint32_t kDecidedForVariables = 0x7FC0;
    if (this == other)
        return 0;
    const TDUserDefinedDAZuImp& id = UserDefined(*other);
    if (!SameName(GetUDKindName(), id.GetUDKindName()))
        return kDiffType;
    if (!(flags & kDAZuClassesOnly) && gObjectManagerForTDCore->OMMatchExactTD(TDROMId(this)) == kMatchAny)
        return 0;
    const uint32_t classes = CmpClasses(id, flags);
    if (!CountsTags(flags) || (classes & kDecidedForVariables && SameName(GetUDKindName(), "Variable")))
        return classes;
    const TDImpPtr own = GetTagTD(), others = id.GetTagTD();
    if (!own || !others)
        return own == others ? classes : kDiffType;
    const uint32_t tags = CmpTDImp(own.Get(), others.Get(), kCmpAnyTypedef);
    return tags ? tags : classes;
}

TDRUserDefinedDAZu::TDRUserDefinedDAZu(UserDefinedRefnumKind kind, OrNull<const char*> kindName, OrNull<const char*> className)
    : TDROMIdOfKind(TDWUserDefinedDAZu(kind, kindName, className))
{
}

TDWUserDefinedDAZu::TDWUserDefinedDAZu(UserDefinedRefnumKind kind, OrNull<const char*> kindName, OrNull<const char*> className)
    : TDWOMIdOfKind(TDOMIdImpPtr(new TDUserDefinedDAZuImp(kind, kindName, className)))
{
}
