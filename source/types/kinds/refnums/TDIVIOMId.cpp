/*
 * Handles the OM id of an IVI session: the base class's data plus an ordered list of sub-types,
 * each a code with an OM id of its own. Hashing, cloning, checking in and saving let the base
 * class do its part first, then apply the same operation to the nested ids in list order. Loading
 * adds what it reads through AddSubType. The list counts for identity and sorting, but not for
 * DAZuCmpCore.
 */
#include "types/kinds/refnums/TDIVIOMId.h"
#include "core/JQExcept.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include <algorithm>
#include <new>

static const TDIVIOMIdImp& IVI(const TDOMIdImp& id) { return static_cast<const TDIVIOMIdImp&>(id); }
static const TDOMIdImp& IdOf(const TDIVISubType& subType) { return *subType.id.GetDAZuImpPtr(); }

void TDIVIOMIdImp::Accept(ITDVisitor* visitor) { OMIdAcceptAs<TDRIVIOMId, TDWIVIOMId>(this, visitor); }

// Sub-types

// Throws std::bad_alloc if there is no id. A sub-type always has one unless memory ran out.
static TDROMId Present(const TDOMIdImpPtr& id)
{
    return id ? TDROMId(id) : throw std::bad_alloc();
}

// A checked-in id is immutable and can be shared as it is. A writable one is cloned, so that later
// changes by its holder don't reach the list.
static TDOMIdImpPtr CopyUnlessShared(const TDOMIdImpPtr& id) { return id && !id->IsCheckedIn() ? id->CloneOrCheckOut() : id; }

MgErr TDIVIOMIdImp::AddSubType(const TDIVISubType& subType)
{
    if (!subType.id)
        return kArgErr;
    // The sub-types are part of the hash, so a kept hash would be stale after the push.
    ClearHash();
    const TDOMIdImpPtr id = CopyUnlessShared(subType.id.GetDAZuImpPtr());
    return id ? CodeOf([&] { m_subTypes.push_back({subType.code, TDROMId(id)}); }) : kMemErr;
}

TDIVISubType TDIVIOMIdImp::GetSubType(uint32_t index) const
{
    if (index >= m_subTypes.size())
        return {};
    return {m_subTypes[index].code, TDROMId(CopyUnlessShared(m_subTypes[index].id.GetDAZuImpPtr()))};
}

void TDIVIOMIdImp::MemberCloneOrCheckOut(TDOMIdImp& instance) const
{
    TDIOBaseDAZuImp::MemberCloneOrCheckOut(instance);
    for (const TDIVISubType& subType : m_subTypes)
        static_cast<TDIVIOMIdImp&>(instance).m_subTypes.push_back({subType.code, Present(IdOf(subType).CloneOrCheckOut())});
}

void TDIVIOMIdImp::MemberCheckIn(TDOMIdImp& instance) const
{
    TDIOBaseDAZuImp::MemberCheckIn(instance);
    // The nested ids are checked in too, so that the sub-types of a shared id are shared as well.
    for (const TDIVISubType& subType : m_subTypes)
        static_cast<TDIVIOMIdImp&>(instance).m_subTypes.push_back({subType.code, Present(IdOf(subType).CheckIn())});
}

// Identity

uint32_t TDIVIOMIdImp::ComputeHashValue() const
{
    uint32_t hash = TDIOBaseDAZuImp::ComputeHashValue();
    // The rotation depends on the position, so the same sub-types in another order usually give
    // another hash. IsSameAs compares them in order too.
    for (uint32_t i = 0; i < m_subTypes.size(); i++)
        hash = RotateLeft32(hash + m_subTypes[i].code + IdOf(m_subTypes[i]).GetHashValue(), i + 1);
    return hash;
}

bool TDIVIOMIdImp::IsSameAs(const TDOMIdImp& other) const
{
    // The base class goes first: it rejects another kind, and only then is the cast in IVI valid.
    return this == &other || (TDIOBaseDAZuImp::IsSameAs(other) &&
                              std::ranges::equal(m_subTypes, IVI(other).m_subTypes, [](const TDIVISubType& a, const TDIVISubType& b) {
                                  return a.code == b.code && IdOf(a).IsSameAs(IdOf(b));
                              }));
}

static int32_t CompareForSorting(const TDIVISubType& a, const TDIVISubType& b)
{
    // Both codes are promoted to int, so the difference can't overflow: -32768 - 32767 is -65535.
    if (a.code != b.code)
        return a.code - b.code;
    const int32_t kinds = IdOf(a).GetKind() - IdOf(b).GetKind();
    return kinds ? kinds : IdOf(a).CompareForSorting(&IdOf(b));
}

int32_t TDIVIOMIdImp::CompareForSorting(const TDOMIdImp* other) const
{
    const std::vector<TDIVISubType>& others = IVI(*other).m_subTypes;
    // A shorter list sorts first, whatever it contains. After this test one index serves both
    // lists.
    if (m_subTypes.size() != others.size())
        return m_subTypes.size() < others.size() ? -1 : 1;
    for (uint32_t i = 0; i < others.size(); i++)
        if (const int32_t order = ::CompareForSorting(m_subTypes[i], others[i]))
            return order;
    return TDIOBaseDAZuImp::CompareForSorting(other);
}

uint32_t TDIVIOMIdImp::DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags flags) const
{
    // Clears kDAZuSkipTags, so tags are compared even if the caller asked to skip them: flags 0x11
    // become 0x1.
    return HasSameClassName(IVI(*other)) ? CmpTagsOfInstruments(IVI(*other), flags & ~kDAZuSkipTags) : kDiffClass;
}

// Saving

MgErr TDIVIOMIdImp::FlattenDAZuForSaving(TDDataWriter* writer) const
{
    MgErr err = TDIOBaseDAZuImp::FlattenDAZuForSaving(writer);
    for (uint32_t i = 0; i < m_subTypes.size() && !err; i++)
        err = IdOf(m_subTypes[i]).FlattenDAZuForSaving(writer);
    return err;
}

MgErr TDIVIOMIdImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const
{
    MgErr err = TDIOBaseDAZuImp::GetFlatSizeForSaving(size, writer);
    *size += 2;
    // Two nested ids of 2 and 10 bytes add 2 for the count, 2 + 2 and 2 + 10, so 18 bytes in all.
    for (uint32_t i = 0; i < m_subTypes.size() && !err; i++) {
        int32_t ofId = 0;
        err = IdOf(m_subTypes[i]).GetFlatSizeForSaving(&ofId, writer);
        *size += 2 + ofId;
    }
    return err;
}

MgErr TDIVIOMIdImp::FlattenDAZuPartsForSaving(TDDataWriter* writer) const
{
    MgErr err = m_subTypes.size() > INT16_MAX ? kArgErr : TDIOBaseDAZuImp::FlattenDAZuPartsForSaving(writer);
    writer->WriteI16(m_subTypes.size());
    for (uint32_t i = 0; i < m_subTypes.size() && !err; i++) {
        writer->WriteI16(m_subTypes[i].code);
        err = IdOf(m_subTypes[i]).FlattenDAZuPartsForSaving(writer);
    }
    return err;
}

MgErr TDIVIOMIdImp::ConstructDAZu(TDDataReader* reader)
{
    const JQDataReaderNesting nesting(reader);
    if (const MgErr err = TDIOBaseDAZuImp::ConstructDAZu(reader))
        return err;
    // A count of zero or less reads no sub-types. The error test ends the loop early if reading
    // fails, however large the count is.
    for (int32_t left = reader->ReadI16(); left > 0 && !reader->GetError(); --left) {
        const int16_t code = reader->ReadI16();
        const TDOMIdImpPtr id = ConstructEltDAZu(reader);
        if (!id)
            return kMemErr;
        if (const MgErr err = AddSubType({code, TDROMId(id)}))
            return err;
    }
    return reader->GetError();
}
