/*
 * Implements identity, saving and comparison for the OM ids of the application's own objects. The
 * class code drives it all: the object manager is asked what the code inherits from, and the
 * answer decides which details matter. IsSameAs and the hash serve exact identity in the
 * dictionary, while DAZuCmpCore grades differences and picks one of the Cmp functions below by
 * class. Saving translates class codes for older versions, and ConstructDAZu translates them back
 * while reading the parts in the order in which they were written.
 */
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/flat/FlatIdentity.h"
#include "types/kinds/refnums/RefnumServices.h"
#include <algorithm>
#include <bit>

static const TDJQObjDAZuImp& JQObj(const TDOMIdImp& id) { return static_cast<const TDJQObjDAZuImp&>(id); }

void TDJQObjDAZuImp::SetClassID(int16_t classId)
{
    // The class code is part of the hash, so a kept hash must go before the code changes. The
    // other setters do the same.
    ClearHash();
    m_classCode = classId;
}

void TDJQObjDAZuImp::SetExternalKind(QuadChar externalKindOrNone)
{
    ClearHash();
    m_externalKind = externalKindOrNone;
}

MgErr TDJQObjDAZuImp::SetQualifiedName(const QualifiedName& nameOrNone)
{
    ClearHash();
    return CodeOf([&] { m_name = nameOrNone; });
}

bool TDJQObjDAZuImp::IsRecursiveType() const { return TDR(GetEltTD()).IsRecursiveType(); }

// What kind of object it is

static bool InheritsFromAny(int16_t classCode, std::initializer_list<int32_t> bases)
{
    return std::ranges::any_of(bases, [=](int32_t base) { return gJQObjectManagerForTDCore->JQClassInheritsFrom(classCode, base); });
}

bool TDJQObjDAZuImp::IsJQObjKQOMId() const { return InheritsFromAny(m_classCode, {kClassUnit}); }
// A unit is strict only if its element is a function type; another element doesn't make it strict.
bool TDJQObjDAZuImp::IsJQObjStrictKQOMId() const { return IsJQObjKQOMId() && TDR(GetEltTD()).IsFunction(); }
bool TDJQObjDAZuImp::IsJQObjControlDAZu() const { return gJQObjectManagerForTDCore->IsControlClass(m_classCode); }
bool TDJQObjDAZuImp::IsJQObjStrictControlDAZu() const
{
    // A void element counts as none. The element is tested first, so the manager is asked only if
    // there is one.
    const TDImpPtr element = GetEltTD();
    return element && !element->IsVoid() && IsJQObjControlDAZu();
}
bool TDJQObjDAZuImp::IsJQObjProjectDAZu() const { return InheritsFromAny(m_classCode, {73, 74, 93, 96, 94, 99, 98, 97, 82, 81}); }
bool TDJQObjDAZuImp::IsJQObjSceneDAZu() const { return InheritsFromAny(m_classCode, {104, 112, 84, 111}); }
bool TDJQObjDAZuImp::IsJQObjJQTargetDAZu() const { return InheritsFromAny(m_classCode, {kClassTarget}); }

// Identity

uint32_t TDJQObjDAZuImp::ComputeHashValue() const
{
    // Only the number of name parts is hashed, not their text. Ids whose names differ but have
    // equally many parts get the same hash, and IsSameAs tells them apart.
    return TDContainerDAZuBaseImp::ComputeHashValue() + uint32_t(m_classCode) + m_externalKind + uint32_t(m_name.GetNumParts());
}

bool TDJQObjDAZuImp::IsSameAs(const TDOMIdImp& other) const
{
    return this == &other || (TDContainerDAZuBaseImp::IsSameAs(other) && m_classCode == JQObj(other).m_classCode &&
                              m_externalKind == JQObj(other).m_externalKind && m_name.EqualsExact(JQObj(other).m_name));
}

int32_t TDJQObjDAZuImp::CompareForSorting(const TDOMIdImp* other) const
{
    const TDJQObjDAZuImp& id = JQObj(*other);
    // Both codes are promoted to int, so this difference can't overflow.
    if (const int32_t order = m_classCode - id.m_classCode)
        return order;
    if (const int32_t order = TDContainerDAZuBaseImp::CompareForSorting(other))
        return order;
    if (const int32_t order = m_name.CompareExact(id.m_name))
        return order;
    // Compares instead of subtracting, because the difference of two four-character codes may not
    // fit in the result. Gives -1, 0 or 1.
    return (m_externalKind > id.m_externalKind) - (m_externalKind < id.m_externalKind);
}

// Saving

static bool ObjHasNames(uint32_t version) { return HasFlatJQObjFlags(version); }

MgErr TDJQObjDAZuImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const
{
    const MgErr err = TDContainerDAZuBaseImp::GetFlatSizeForSaving(size, writer);
    *size += 2;
    // Must agree with FlattenDAZuPartsForSaving. A name of 12 flat bytes adds 2 + 2 + 4 + 12 = 20
    // bytes to the base size, no name adds 4, and a version without names adds 2.
    if (ObjHasNames(writer->GetVersion()))
        *size += 2 + (m_name.GetNumParts() ? 4 + m_name.FlatSize() : 0);
    return err;
}

static int16_t SavedClass(int16_t classCode, uint32_t version)
{
    // Comes before the support test, so that the renumbered class keeps its identity in old
    // versions. A class that the version doesn't support is saved as kClassGeneric, and loading
    // can't restore it.
    if (classCode == kRenumberedClass && version <= kLastWithOldClassCode)
        return kItsOldCode;
    return gJQObjectManagerForTDCore->IsJQObjClassSupportedInVersion(version, classCode) ? classCode : int16_t(kClassGeneric);
}

static int16_t ClassOfSaved(int16_t saved, uint32_t version)
{
    if (version > 0x08006008 && version <= 0x08006026) {
        // Returns at the first match, so codes are translated once and not in a chain: 16494
        // becomes 16492 and stays that, although a saved 16492 becomes 101.
        static constexpr int16_t shifted[][2] = {{16493, kClassUnit}, {16492, 101}, {16494, 16492}};
        for (const auto& [from, to] : shifted)
            if (saved == from)
                return to;
    }
    return saved == kItsOldCode && version <= kLastWithOldClassCode ? kRenumberedClass : saved;
}

MgErr TDJQObjDAZuImp::FlattenDAZuPartsForSaving(TDDataWriter* writer) const
{
    if (const MgErr err = TDContainerDAZuBaseImp::FlattenDAZuPartsForSaving(writer))
        return err;
    writer->WriteI16(SavedClass(m_classCode, writer->GetVersion()));
    if (!ObjHasNames(writer->GetVersion()))
        return kNoErr;
    // A flag, 1 or 0, tells the reader whether an external kind and a name follow. The external
    // kind is saved only together with a name.
    writer->WriteI16(m_name.GetNumParts() > 0);
    if (!m_name.GetNumParts())
        return kNoErr;
    writer->Write4Char(m_externalKind);
    return m_name.Flatten(writer);
}

MgErr TDJQObjDAZuImp::ConstructDAZu(TDDataReader* reader)
{
    if (const MgErr err = TDContainerDAZuBaseImp::ConstructDAZu(reader))
        return err;
    m_classCode = ClassOfSaved(reader->ReadI16(), reader->GetVersion());
    // The order of the tests matters: the flag may only be read if the version has one, or the
    // reader would consume data that belongs to what follows.
    if (!ObjHasNames(reader->GetVersion()) || !reader->ReadI16())
        return reader->GetError();
    m_externalKind = reader->Read4Char();
    // Up to a certain version these two kinds may be stored with their bytes reversed. Swapping
    // turns 'TRMQ' into 'QMRT'; other kinds are left alone.
    const bool isSwapped = m_externalKind == MakeQuadChar("GWQJ") || m_externalKind == MakeQuadChar("TRMQ");
    if (isSwapped && reader->GetVersion() <= kLastWithSwappedClassKind)
        m_externalKind = __builtin_bswap32(m_externalKind);
    m_name.Clear();
    return m_name.UnFlatten(reader);
}

void TDJQObjDAZuImp::Accept(ITDVisitor* visitor) { OMIdAcceptAs<TDRJQObjDAZu, TDWJQObjDAZu>(this, visitor); }

// Comparison. If only the first type has a detail, they differ. If only the second has it, the second is a special case of the first.

static uint32_t CmpPresence(bool own, bool others) { return own == others ? 0 : own ? kDiffClass : kDiffConvert; }

uint32_t TDJQObjDAZuImp::CmpElements(const TDJQObjDAZuImp& other, CmpFlags flags) const
{
    const TDImpPtr own = GetEltTD(), others = other.GetEltTD();
    // Gives kDiffType even if both elements are missing, so callers first make sure that both ids
    // are strict.
    return own && others ? CmpTDImp(own.Get(), others.Get(), flags) : kDiffType;
}

uint32_t TDJQObjDAZuImp::CmpOtherClass(const TDJQObjDAZuImp& other, DAZuCmpFlags flags) const
{
    IObjectManagerForTDCore* const manager = gObjectManagerForTDCore;
    const TDROMId own(this), others(&other);
    // Different classes can only match if both flags are set: 0x3 goes on, 0x1 or 0x2 alone gives
    // kDiffClass.
    if (!(flags & kDAZuOfTypes) || !(flags & kDAZuAllowRelated))
        return kDiffClass;
    if (manager->OMIsParent(own, others))
        return kDiffConvert;
    // Strict controls with equal elements get a second chance: their first parents are compared
    // instead of the ids themselves.
    const bool sameControls = IsJQObjStrictControlDAZu() && other.IsJQObjStrictControlDAZu() && !CmpElements(other, 0);
    const bool related = sameControls && manager->OMIsParent(manager->OMGetFirstParent(own), manager->OMGetFirstParent(others));
    return related ? kDiffConvert : kDiffClass;
}

uint32_t TDJQObjDAZuImp::CmpUnits(const TDJQObjDAZuImp& other) const
{
    constexpr int32_t kAsCallersSeeThem = 0x20000028;
    const bool own = IsJQObjStrictKQOMId(), others = other.IsJQObjStrictKQOMId();
    // Two strict units with different functions differ in parts, not in class. If only one is
    // strict, CmpPresence decides by which side it is.
    if (own && others)
        return CmpElements(other, kAsCallersSeeThem) ? kDiffParts : 0;
    return CmpPresence(own, others);
}

uint32_t TDJQObjDAZuImp::CmpNames(const TDJQObjDAZuImp& other) const
{
    const bool own = m_name.GetNumParts(), others = other.m_name.GetNumParts();
    return own && others ? (m_name.EqualsExact(other.m_name) ? 0 : kDiffClass) : CmpPresence(own, others);
}

uint32_t TDJQObjDAZuImp::CmpObjects(const TDJQObjDAZuImp& other) const
{
    const uint32_t names = CmpNames(other);
    const bool own = IsJQObjStrictControlDAZu(), others = other.IsJQObjStrictControlDAZu();
    // A difference in class outweighs the rest, so it is returned before strictness is looked at.
    // If only this id is strict the result is kDiffClass, if only the other is, kDiffConvert.
    if (names == kDiffClass || own != others)
        return names == kDiffClass ? names : CmpPresence(own, others);
    if (!own)
        return names;
    if (CmpElements(other, kCmpAnyTypedef))
        return kDiffClass;
    // The elements already matched without kCmpInnerLabels. If they differ only with it, a
    // conversion is enough.
    return CmpElements(other, kCmpAnyTypedef | kCmpInnerLabels) ? kDiffConvert : names;
}

uint32_t TDJQObjDAZuImp::DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags flags) const
{
    const TDJQObjDAZuImp& id = JQObj(*other);
    // DAZuCmp has made sure that both ids are of the same kind, which the cast above relies on.
    if (m_classCode != id.m_classCode)
        return CmpOtherClass(id, flags);
    // For a class without sub-types the equal code settles it, and elements and names are not
    // looked at.
    if (!gJQObjectManagerForTDCore->JQClassHasSubType(m_classCode))
        return 0;
    if (IsJQObjKQOMId())
        return CmpUnits(id);
    if (gJQObjectManagerForTDCore->GetJQObjInfo(m_classCode))
        return CmpObjects(id);
    DBG_REPORT(kDWarnInternal, "DAZuCmp: unreconginzed DAZuJQClass " << DbgFmtHex(uint16_t(m_classCode), "0x%04x"));
    return kDiffClass;
}
