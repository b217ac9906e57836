/*
 * Implements refnum types that add a context and optional user data to the OM id of the base
 * class. User data live in one of two places: in the tag's type inside the id, or in m_userData if
 * there is no tag. SetTagTD and SetDAZu call GiveUserDataToTag to move them when a tag appears.
 * Comparing user data is left to a function that the object manager installs in gRCRefnumProcs.
 * Tags are read and written as object names where the version has them, other refnums as four
 * bytes of zero.
 */
#include "types/kinds/refnums/TDRCRefnum.h"
#include "core/DebugStream.h"
#include "core/memory/AutoDeletor.h"
#include "types/core/ITargetPlatformAlignment.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/kinds/refnums/RefnumServices.h"
#include <cstring>

// Returns true if the version saves user data. Older branches got this change later than the newest one.
static bool HasUserData(uint32_t version)
{
    // The versions form separate ranges: 0x08510000 has user data, 0x08512000 through 0x08602020
    // do not, 0x08602021 does again, and 0x09002000 is a single exception. Sizing, writing and
    // reading all ask this function, so that they agree about the layout.
    return version > 0x08508002 && (version < 0x08512000 || version > 0x08602020) && version != 0x09002000;
}

// The cast is unchecked, so the result may be used only once td is known to be an RC refnum.
static const TDRCRefnumImp& RCRefnum(const TDImp& td) { return static_cast<const TDRCRefnumImp&>(td); }
// Callers take null to mean that there can be no tag.
static const TDIOBaseDAZuImp* IOBase(const TDOMIdImpPtr& id) { return TDRIOBaseDAZu(id).Imp(); }

// Procedures of the object manager

template <class Proc> static void Install(Proc& slot, Proc proc, const char* toldWhenTaken)
{
    // Installing the same function again is silent. A different one, or null, is reported but
    // still replaces the old one.
    if (slot && slot != proc)
        DBG_REPORT(kDWarn, toldWhenTaken);
    slot = proc;
}

void TDRRCRefnum::SetComparisonFunc(OrNull<CompareUserDataProc> proc)
{
    Install(gRCRefnumProcs.compare, proc, "Redefining comparison function in TDRRCRefnum::SetComparisonFunc");
}

void TDRRCRefnum::SetWidenFunc(WidenUserDataProc proc)
{
    Install(gRCRefnumProcs.widen, proc, "Redefining widen function in TDRRCRefnum::SetWidenFunc");
}

void TDRRCRefnum::SetGetUserDataErrorFunc(UserDataErrorProc proc)
{
    Install(gRCRefnumProcs.userDataError, proc, "Redefining user data error function in TDRRCRefnum::SetGetUserDataErrorFunc");
}

void TDRRCRefnum::SetHasEmbeddedDataTypeProc(HasEmbeddedDataTypeProc proc)
{
    Install(gRCRefnumProcs.hasEmbeddedDataType, proc, "Reassigning M_HasEmbeddedDataTypeProc");
}

void TDRRCRefnum::SetGetEmbeddedDataTypeProc(GetEmbeddedDataTypeProc proc)
{
    Install(gRCRefnumProcs.getEmbeddedDataType, proc, "Reassigning M_GetEmbeddedDataTypeProc");
}

void TDRRCRefnum::SetSetEmbeddedDataTypeProc(SetEmbeddedDataTypeProc proc)
{
    Install(gRCRefnumProcs.setEmbeddedDataType, proc, "Reassigning M_SetEmbeddedDataTypeProc");
}

MgErr TDCallRCRefnumComparisonFunc(const TDROMId& id, OrNull<const JqVariant*> a, OrNull<const JqVariant*> b, OrNull<const JQContext*> contextA,
                                   OrNull<const JQContext*> contextB, int32_t* status)
{
    if (!status) {
        DBG_REPORT(kDWarn, "status in TDCallRCRefnumComparisonFunc cannot be NULL");
        return kArgErr;
    }
    *status = 0;
    return gRCRefnumProcs.compare ? gRCRefnumProcs.compare(id, a, b, contextA, contextB, status) : kArgErr;
}

// User data and tags

bool TDRCRefnumImp::HasTagTD() const { return IOBase(GetDAZu()) && IOBase(GetDAZu())->HasTagTD(); }
TDImpPtr TDRCRefnumImp::GetTagTD() const { return IOBase(GetDAZu()) ? IOBase(GetDAZu())->GetTagTD() : nullptr; }

const JqVariant* TDRCRefnumImp::GetUserData() const
{
    const TDImpPtr tag = GetTagTD();
    if (!tag)
        return m_userData.Get();
    // A writable tag comes from GetTagTD as a copy, which ends with this method, so a pointer to
    // its user data would dangle. Only the data of a checked-in tag can be handed out.
    if (tag->IsCheckedIn())
        return TDRTagBase(tag).GetUserData();
    DBG_REPORT(kDWarn, "TDRCRefnumImp::GetUserData called with writable TD");
    return nullptr;
}

MgErr TDRCRefnumImp::SetUserData(OrNull<const JqVariant*> data)
{
    ClearHash();
    if (!HasTagTD())
        return m_userData.Set(data);
    // A checked-in id may be shared, so OwnDAZu first replaces it with a writable copy. Null here
    // is treated as a failed copy.
    TDIOBaseDAZuImp* const id = TDWIOBaseDAZu(TDOMIdImpPtr(OwnDAZu())).Imp();
    return id ? id->SetTagTDUserData(data) : kMemErr;
}

MgErr TDRCRefnumImp::GiveUserDataToTag()
{
    if (!m_userData.Get() || !HasTagTD())
        return kNoErr;
    // User data already in the tag win, and the local ones are dropped below. Otherwise
    // SetUserData puts the local data into the tag, since HasTagTD is true here. If that fails,
    // the method returns before the last line and the local data survive.
    if (IOBase(GetDAZu())->GetTagTDUserData())
        DBG_REPORT(kDWarn, "User Data on DAZu's TagTD will supercede Refnum's local User Data!");
    else if (const MgErr err = SetUserData(m_userData.Get()))
        return err;
    return m_userData.Set(nullptr);
}

MgErr TDRCRefnumImp::SetTagTD(const TDImpPtr& tag)
{
    if (!GetDAZu())
        return kFailureErr;
    ClearHash();
    TDIOBaseDAZuImp* const id = TDWIOBaseDAZu(TDOMIdImpPtr(OwnDAZu())).Imp();
    const MgErr err = id ? id->SetTagTD(tag) : kMemErr;
    // Now that there is a tag, user data kept in m_userData have to move into it.
    return err ? err : GiveUserDataToTag();
}

MgErr TDRCRefnumImp::SetDAZu(const TDOMIdImpPtr& daZuOrNone)
{
    const MgErr err = TDRefnumImp::SetDAZu(daZuOrNone);
    return err ? err : GiveUserDataToTag();
}

void TDRCRefnumImp::SetContext(OrNull<const JQContext*> context)
{
    // The base class clears the hash, which covers m_context too, and passes the context on to the
    // id.
    TDRefnumImp::SetContext(context);
    m_context = context;
}

// Copies context and user data. If that fails, `copy` becomes null, because a copy without its user data would be another type.
void TDRCRefnumImp::CopyMembers(TDImpPtr& copy) const
{
    if (!copy)
        return;
    auto& refnum = static_cast<TDRCRefnumImp&>(*copy);
    // The context counts in the hash, so a hash computed before it is copied would be out of date.
    refnum.ClearHash();
    refnum.m_context = m_context;
    // Local user data next to a tag break the rule that they live in the tag, so they are reported
    // and not copied.
    if (HasTagTD() && m_userData.Get())
        DBG_REPORT(kDWarnInternal, "Should not have user data if we have a tag td");
    else if (refnum.m_userData.Set(m_userData.Get())) {
        DBG_REPORT(kDWarn, "TDRCRefnumImp::MemberCheckIn Error");
        copy = nullptr;
    }
}

void TDRCRefnumImp::MemberCloneOrCheckOut(TDImpPtr& instance) const
{
    // The base class gives the copy its id first. It may also set the copy to null, which
    // CopyMembers accepts.
    TDRefnumImp::MemberCloneOrCheckOut(instance);
    CopyMembers(instance);
}

void TDRCRefnumImp::MemberCheckIn(TDImpPtr& instance) const
{
    TDRefnumImp::MemberCheckIn(instance);
    CopyMembers(instance);
}

// Identity

// The user data don't count in the hash, since few refnums differ only in them.
uint32_t TDRCRefnumImp::ComputeHashValue() const
{
    // Only the low 32 bits of the address count: contexts at 0x100000010 and 0x200000010 both add
    // 0x10. IsSameAs still tells such types apart, as it compares whole pointers.
    return TDRefnumImp::ComputeHashValue() + uint32_t(reinterpret_cast<uintptr_t>(m_context));
}

bool TDRCRefnumImp::IsSameAs(const TDImp& other) const
{
    return this == &other || (TDRefnumImp::IsSameAs(other) && m_context == RCRefnum(other).m_context &&
                              m_userData.IsSameAs(RCRefnum(other).m_userData));
}

int32_t TDRCRefnumImp::CompareForSorting(const TDImp* other) const
{
    const TDRCRefnumImp& refnum = RCRefnum(*other);
    // The base class orders by kind and id, so the members of the other type are read only if both
    // kinds are equal. Contexts come last and are ordered by address, which can change from run to
    // run.
    if (const int32_t order = TDRefnumImp::CompareForSorting(other))
        return order;
    if (const int32_t order = m_userData.CompareForSorting(refnum.m_userData))
        return order;
    return (m_context > refnum.m_context) - (m_context < refnum.m_context);
}

// Comparison

bool TDRCRefnumImp::HasOtherUserData(const TDRCRefnumImp& other) const
{
    // If only one side has user data, they differ without a call of Compare.
    return !m_userData.Get() != !other.m_userData.Get() || m_userData.Compare(other.m_userData);
}

uint32_t TDRCRefnumImp::CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const
{
    // Unless labels are compared, a base result with any of these bits is final. Bits outside the
    // mask, such as 0x1, 0x10 and 0x20, still let the user data be compared.
    static constexpr uint32_t kDecided = 0x7FCE;
    const uint32_t result = TDRefnumImp::CmpTD(other, flags, resultSoFar);
    if (!other->IsRCRefnum() || (!(flags & kCmpLabels) && result & kDecided) || !HasOtherUserData(RCRefnum(*other)))
        return result;
    // With labels the object manager isn't asked: differing user data just add kDiffConvert.
    if (flags & kCmpLabels)
        return result | kDiffConvert;
    const TDRCRefnumImp& refnum = RCRefnum(*other);
    int32_t status = 0;
    const MgErr err =
        TDCallRCRefnumComparisonFunc(TDROMId(GetDAZu()), m_userData.Get(), refnum.m_userData.Get(), m_context, refnum.m_context, &status);
    // A failed call counts as a different type. This includes the case that no comparison function
    // is installed, so differing user data then yield kDiffType.
    return result | (err ? kDiffType : status);
}

uint32_t TDUDRefnumImp::RefnumCmpTD(const TDRefnumImp* other, CmpFlags flags) const
{
    // When only classes matter, CmpDAZuTD gets kCmpAnyObject and so checks just that both ids
    // exist. DAZuCmp then compares the classes, unless the caller itself passed kCmpAnyObject or
    // both types hold the same id.
    const bool classesOnly = flags & kCmpClassesOnly || (flags & kCmpLabels && flags & kCmpFlagWords);
    uint32_t result = CmpDAZuTD(*other, classesOnly ? kCmpAnyObject : flags, flags & kCmpSkipTags);
    if (!result && classesOnly && !(flags & kCmpAnyObject) && GetDAZu() != other->GetDAZu())
        result = DAZuCmp(GetDAZu().Get(), other->GetDAZu().Get(), kDAZuOfTypes | kDAZuClassesOnly);
    // Even if nothing differs, an id whose term is hidden gives kDiffRefnumKind.
    return result || !gObjectManagerForTDCore->OMIsGenClassRefnumTermHidden(TDROMId(GetDAZu())) ? result : kDiffRefnumKind;
}

// Saving

MgErr TDRCRefnumImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const
{
    if (HasUserData(writer->GetVersion()))
        *size += m_userData.FlatSize(writer);
    return TDRefnumImp::GetFlatSizeForSaving(size, writer, index);
}

MgErr TDRCRefnumImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    const MgErr err = TDRefnumImp::FlattenTDPartsForSaving(writer);
    // The user data follow the parts of the id; ConstructTD reads them in the same order.
    return err || !HasUserData(writer->GetVersion()) ? err : m_userData.Flatten(writer);
}

MgErr TDRCRefnumImp::ConstructTD(TDDataReader* reader)
{
    const MgErr err = TDRefnumImp::ConstructTD(reader);
    if (err || !HasUserData(reader->GetVersion()))
        return err;
    m_context = reader->GetContext();
    return m_userData.UnFlatten(reader);
}

// Data

int32_t TDRCRefnumImp::DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const { return target ? target->GetPtrSize() : 4; }

void TDRCRefnumImp::ReadDatum(JQDataReader* reader, OrNull<void*> datum) const
{
    // The stored number is skipped, not used, so that the reader reaches the next datum.
    reader->Skip(4);
    if (datum)
        *static_cast<uint32_t*>(datum) = 0;
}

void TDRCRefnumImp::WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const { writer->WriteU32(0); }

// Refnums of tags are saved as names, by which their objects are found again.

static MgErr FindRefObj(OrNull<LStrHandle> name, uint32_t* refnum, const TDR& type)
{
    *refnum = 0;
    if (!name)
        return kNoErr;
    // A name can't be resolved without the installed lookup, whereas a null name above is simply
    // refnum 0.
    return gFindRefObjTDRProc ? gFindRefObjTDRProc(*name, refnum, type) : kNotSupportedErr;
}

void TDRCRefnumImp::ReadName(JQDataReader* reader, OrNull<void*> datum) const
{
    auto* const refnum = static_cast<uint32_t*>(datum);
    const AutoDSHandle<LStrHandle> name(reader->ReadLStr());
    MgErr err = reader->GetError();
    // Without a datum the name is still read, to move the reader on, but no object is looked up.
    if (refnum && !err)
        err = FindRefObj(name, refnum, TDR(this));
    // These data follow the name in WriteName, so the order must stay the same. After an error
    // they are left unread.
    if (IsUserDefinedTagFlattenRef() && !err)
        err = gObjectManagerForTDCore->GMFlatRefnumDataUnflatten(TDR(this), refnum, reader);
    reader->SetError(err);
}

void TDRCRefnumImp::WriteName(JQDataWriter* writer, OrNull<const void*> datum) const
{
    static constexpr uint32_t kNone = 0;
    const void* const refnum = datum ? datum : &kNone;
    gReferenceManagerForTDCore->FlattenRsrcObjName(refnum, writer);
    // FlatDataSize calls the same function with 0 instead of 1 and adds its result to the size.
    if (IsUserDefinedTagFlattenRef())
        gObjectManagerForTDCore->GMFlatRefnumDataSizeFlatten(TDR(this), refnum, 1, writer->GetDsp(), writer, writer->GetMode());
}

// Returns true for versions that save the names of objects.
static bool HasNames(uint32_t version) { return version > 0x06001FFF; }

int32_t TDIORefnumImp::FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const
{
    // Versions without names get the four bytes that TDRCRefnumImp::WriteDatum writes. A null
    // writer is treated like a version with names.
    return writer && !HasNames(writer->GetVersion()) ? 4 : TDRCRefnumImp::FlatDataSize(writer, datum);
}

void TDIORefnumImp::ReadDatum(JQDataReader* reader, OrNull<void*> datum) const
{
    return IsRefnumTag() && HasNames(reader->GetVersion()) ? ReadName(reader, datum) : TDRCRefnumImp::ReadDatum(reader, datum);
}

void TDIORefnumImp::WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const
{
    return IsRefnumTag() && HasNames(writer->GetVersion()) ? WriteName(writer, datum) : TDRCRefnumImp::WriteDatum(writer, datum);
}

void TDUDRefnumImp::ReadDatum(JQDataReader* reader, OrNull<void*> datum) const
{
    // Unlike TDIORefnumImp, tags of this class are names in each version.
    return IsRefnumTag() ? ReadName(reader, datum) : TDRCRefnumImp::ReadDatum(reader, datum);
}

void TDUDRefnumImp::WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const
{
    return IsRefnumTag() ? WriteName(writer, datum) : TDRCRefnumImp::WriteDatum(writer, datum);
}

// References

TDRUserDefinedDAZu TDRUDRefnum::GetUserDefinedDAZu() const
{
    const TDRUserDefinedDAZu id(GetDAZu());
    return id ? id : TDRUserDefinedDAZu(kRefGeneric, nullptr, nullptr);
}

TDWUserDefinedDAZu TDWUDRefnum::GetUserDefinedDAZu() const
{
    // GetDAZu may first replace a checked-in id with a writable copy, so that changes reach this
    // refnum alone. The fallback below is a new id that is not attached to the refnum.
    const TDWUserDefinedDAZu id(GetDAZu());
    return id ? id : TDWUserDefinedDAZu(kRefGeneric, nullptr, nullptr);
}
