#include "types/kinds/refnums/TDIOBaseDAZu.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "text/strings/CString.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/core/descriptors/TDUtilities.h"
#include <algorithm>

// Readers of older versions only know the tag types of user-defined classes.
static constexpr uint32_t kFirstVersionWithAnyTagTD = 0x08604014;

// Returns true if the version saves a tag type. Older branches got this change later than the newest one.
static bool HasTagTDPart(uint32_t version) { return version > 0x08208003 && (version < 0x08212000 || version > 0x08502031); }

static const TDIOBaseDAZuImp& IOBase(const TDOMIdImp& id) { return static_cast<const TDIOBaseDAZuImp&>(id); }

TDIOBaseDAZuImp::TDIOBaseDAZuImp(RefnumKind kind, OrNull<const char*> className) : TDOMIdImp(kind)
{
    if (className)
        m_className = className;
}

MgErr TDIOBaseDAZuImp::SetIOClassName(OrNull<const char*> name)
{
    ClearHash();
    return CodeOf([&] { m_className = name ? std::optional<std::string>(name) : std::nullopt; });
}

// The tag

MgErr TDIOBaseDAZuImp::SetTagTD(const TDImpPtr& td)
{
    ClearHash();
    return m_tagTD.Set(td);
}

const JqVariant* TDIOBaseDAZuImp::GetTagTDUserData() const { return TDRTagBase(m_tagTD.Imp()).GetUserData(); }

// Changes the tag type's user data. If the tag type is shared, it is replaced by a changed copy.
MgErr TDIOBaseDAZuImp::SetTagTDUserData(OrNull<const JqVariant*> data)
{
    if (!m_tagTD || !m_tagTD.Imp()->IsTag()) {
        DBG_REPORT(kDWarnInternal, "Setting TagTD UserData when there is no TagTD!");
        return kArgErr;
    }
    TDWTagBase tag(m_tagTD.Imp()->IsCheckedIn() ? m_tagTD.Imp()->CloneOrCheckOut() : m_tagTD.Imp());
    if (!tag)
        return kMemErr;
    const MgErr err = tag.SetUserData(data);
    return err ? err : SetTagTD(tag.GetTDImpPtr());
}

int32_t TDIOBaseDAZuImp::UnephemeralizeTD(Bool32 onlyAsk) { return m_tagTD.Unephemeralize(onlyAsk); }

TDTraverseValue TDIOBaseDAZuImp::TraverseTD(TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse)
{
    return m_tagTD.Traverse(visit, argument, shouldRecurse);
}

void TDIOBaseDAZuImp::MemberCloneOrCheckOut(TDOMIdImp& instance) const
{
    TDOMIdImp::MemberCloneOrCheckOut(instance);
    static_cast<TDIOBaseDAZuImp&>(instance).m_tagTD = m_tagTD.CloneOrCheckOut();
}

void TDIOBaseDAZuImp::MemberCheckIn(TDOMIdImp& instance) const
{
    TDOMIdImp::MemberCheckIn(instance);
    static_cast<TDIOBaseDAZuImp&>(instance).m_tagTD = m_tagTD.CheckIn();
}

// Identity

uint32_t TDIOBaseDAZuImp::ComputeHashValue() const
{
    return TDOMIdImp::ComputeHashValue() + TDHashCStr(GetIOClassName()) + m_tagTD.Hash();
}

bool TDIOBaseDAZuImp::IsSameAs(const TDOMIdImp& other) const
{
    return this == &other || (TDOMIdImp::IsSameAs(other) && other.IsIOBaseDAZu() && m_className == IOBase(other).m_className &&
                              m_tagTD.IsSameAs(IOBase(other).m_tagTD));
}

int32_t TDIOBaseDAZuImp::CompareForSorting(const TDOMIdImp* other) const
{
    const TDIOBaseDAZuImp& id = IOBase(*other);
    if (m_className != id.m_className)
        return m_className < id.m_className ? -1 : 1;
    return m_tagTD.CompareForSorting(id.m_tagTD);
}

// Comparison

bool TDIOBaseDAZuImp::CountsTags(DAZuCmpFlags flags)
{
    return !(flags & kDAZuSkipTags) && (!(flags & kDAZuClassesOnly) || flags & kDAZuOfTypes);
}

bool TDIOBaseDAZuImp::HasSameClassName(const TDIOBaseDAZuImp& other) const
{
    const char *const own = GetIOClassName(), *const others = other.GetIOClassName();
    return !StrCaseCmp(own ? own : "", others ? others : "");
}

// Compares the tag types. A tag type on only one side makes a difference only if it is of a user-defined class.
uint32_t TDIOBaseDAZuImp::CmpTagsOfInstruments(const TDIOBaseDAZuImp& other, DAZuCmpFlags flags) const
{
    if (!CountsTags(flags))
        return 0;
    const TDImp *const own = m_tagTD.Imp().Get(), *const others = other.m_tagTD.Imp().Get();
    if (own && others)
        return CmpTDImp(own, others, kCmpAnyTypedef);
    const TDImp* const only = own ? own : others;
    return only && only->IsUserDefinedTag() ? kDiffType : 0;
}

// Saving

bool TDIOBaseDAZuImp::WritesTagTD(uint32_t version) const
{
    return m_tagTD && HasTagTDPart(version) &&
           (!VersionShouldMutate(version, kFirstVersionWithAnyTagTD) || (IsUserDefinedDAZu() && m_tagTD.Imp()->IsUserDefinedTag()));
}

MgErr TDIOBaseDAZuImp::FlattenDAZuForSaving(TDDataWriter* writer) const
{
    return WritesTagTD(writer->GetVersion()) ? m_tagTD.FlattenForSaving(writer) : kNoErr;
}

MgErr TDIOBaseDAZuImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const
{
    if (const MgErr err = TDOMIdImp::GetFlatSizeForSaving(size, writer))
        return err;
    const size_t nameLength = m_className ? std::min<size_t>(m_className->size(), 255) : 0;
    *size += (nameLength + 2) & ~1;
    if (HasTagTDPart(writer->GetVersion()))
        *size += 2;
    return WritesTagTD(writer->GetVersion()) ? m_tagTD.AddFlatSize(size, writer) : kNoErr;
}

MgErr TDIOBaseDAZuImp::FlattenDAZuPartsForSaving(TDDataWriter* writer) const
{
    if (const MgErr err = TDOMIdImp::FlattenDAZuPartsForSaving(writer))
        return err;
    writer->WritePStrFromNarrow(m_className.value_or(""), 2);
    if (!HasTagTDPart(writer->GetVersion()))
        return kNoErr;
    const bool writesTagTD = WritesTagTD(writer->GetVersion());
    writer->WriteI16(writesTagTD);
    return writesTagTD && !WriteTDIndex(m_tagTD.Imp().Get(), writer) ? kFailureErr : kNoErr;
}

MgErr TDIOBaseDAZuImp::ConstructDAZu(TDDataReader* reader)
{
    std::string name;
    reader->ReadPStrAsNarrow(&name, 2);
    if (const MgErr err = SetIOClassName(name.c_str()))
        return err;
    m_tagTD = TDHeldType();
    if (!HasTagTDPart(reader->GetVersion()) || !reader->ReadI16())
        return kNoErr;
    m_tagTD = TDHeldType(reader->ReadTDImpPtr());
    return m_tagTD ? kNoErr : kFailureErr;
}
