/*
 * Implements the common base of refnum types, whose data are 32-bit numbers and whose meaning
 * comes from the OM id in m_daZu. A checked-in id can be shared, so code that wants to edit it
 * goes through OwnDAZu, which swaps in a writable copy first. The kind of the id selects the
 * factory that creates the type and steers comparison and conversion. Hashing, sameness, traversal
 * and saving combine the work of TDImp with that of the id. Numbers are flattened as they are, or
 * translated by an IRefnumExchange if the reader or writer has one.
 */
#include "types/kinds/refnums/TDRefnum.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/core/variants/RefnumExchange.h"
#include "types/kinds/numbers/PlainWord.h"
#include "types/kinds/refnums/RefnumServices.h"
#include "types/kinds/texts/TDStringBase.h"

static constexpr uint32_t kLastVersionWithOtherRefnums = 0x06001FFF;  // refnums of these versions have no meaning today

static const TDRefnumImp& Refnum(const TDImp& td) { return static_cast<const TDRefnumImp&>(td); }

// The OM id

MgErr TDRefnumImp::SetDAZu(const TDOMIdImpPtr& daZuOrNone)
{
    // The factories choose the class of a refnum by the kind of its id, so an id of another kind
    // wouldn't fit this object. Null is accepted in either place.
    if (daZuOrNone && m_daZu && daZuOrNone->GetKind() != m_daZu->GetKind()) {
        DBG_REPORT(kDWarnInternal, "Can't replace an DAZu with one of a different refnum kind.");
        return kArgErr;
    }
    ClearHash();
    m_daZu = daZuOrNone;
    return kNoErr;
}

TDOMIdImp* TDRefnumImp::OwnDAZu()
{
    // A writable id, or none, is returned as it is. Only a checked-in id is copied.
    if (!m_daZu || !m_daZu->IsCheckedIn())
        return m_daZu.Get();
    const TDOMIdImpPtr copy = m_daZu->CloneOrCheckOut();
    // If the copy fails, the old id stays in place and the caller gets null.
    if (copy)
        m_daZu = copy;
    return copy.Get();
}

uint32_t TDRefnumImp::ComputeHashValue() const { return TDImp::ComputeHashValue() + (m_daZu ? m_daZu->GetHashValue() : 0); }

bool TDRefnumImp::IsSameAs(const TDImp& other) const
{
    if (this == &other)
        return true;
    if (!TDImp::IsSameAs(other))
        return false;
    const TDOMIdImpPtr& others = Refnum(other).m_daZu;
    // Two ids are compared by content. If one is missing, the pointers are equal only if both are
    // null.
    return m_daZu && others ? m_daZu->IsSameAs(*others) : m_daZu == others;
}

// Gives the copy its identity. Without memory for the identity `copy` becomes null.
static void TakeDAZu(TDImpPtr& copy, const TDOMIdImpPtr& daZu)
{
    if (daZu)
        static_cast<TDRefnumImp&>(*copy).SetDAZu(daZu);
    else
        copy = nullptr;
}

void TDRefnumImp::MemberCloneOrCheckOut(TDImpPtr& instance) const
{
    TDImp::MemberCloneOrCheckOut(instance);
    // A refnum without an id leaves the copy without one; that is no failure.
    if (instance && m_daZu)
        TakeDAZu(instance, m_daZu->CloneOrCheckOut());
}

void TDRefnumImp::MemberCheckIn(TDImpPtr& instance) const
{
    TDImp::MemberCheckIn(instance);
    // The copy gets a checked-in id too, so that nothing inside a checked-in type stays writable
    // through it.
    if (instance && m_daZu)
        TakeDAZu(instance, m_daZu->CheckIn());
}

int32_t TDRefnumImp::UnephemeralizeTD(Bool32 onlyAsk)
{
    // Asks first without changing anything, so that a shared id is copied only if there is
    // something to change in it.
    const int32_t inside = m_daZu ? m_daZu->UnephemeralizeTD(true) : 0;
    if (inside && !onlyAsk)
        if (TDOMIdImp* const own = OwnDAZu())
            own->UnephemeralizeTD(false);
    return inside | TDImp::UnephemeralizeTD(onlyAsk);
}

void TDRefnumImp::SetContext(OrNull<const JQContext*> context)
{
    ClearHash();
    if (TDOMIdImp* const own = OwnDAZu())
        own->SetContext(context);
}

TDTraverseValue TDRefnumImp::TraverseTD(TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse, TDImpPtr* replacementInOut)
{
    TDTraverseValue result = visit(this, argument, replacementInOut);
    // The id is visited after the refnum itself, and only if the visitor neither stopped nor
    // supplied a replacement. Inside a checked-in type it is visited as it is. A writable type
    // gets its own id first, so that a visitor can't change a shared one; OrThrow handles a failed
    // copy.
    if (!result && !*replacementInOut && m_daZu && shouldRecurse(this, argument))
        result = (IsCheckedIn() ? m_daZu.Get() : OrThrow(OwnDAZu()))->TraverseTD(visit, argument, shouldRecurse);
    // Skipping concerns only what is inside this type, so the caller goes on with the traversal.
    return result == kTDTraverseSkip ? kTDTraverseOn : result;
}

// Saving

MgErr TDRefnumImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const
{
    // Collected separately, so that *size gets nothing from the id if the id reports an error.
    int32_t parts = 0;
    if (const MgErr err = m_daZu ? m_daZu->GetFlatSizeForSaving(&parts, writer) : kNoErr)
        return err;
    *size += parts;
    return TDImp::GetFlatSizeForSaving(size, writer, index);
}

MgErr TDRefnumImp::FlattenTDForSaving(TDDataWriter* writer, OrNull<int32_t*> index) const
{
    // The id does its own saving before the refnum is written; an error there keeps the refnum
    // from being written.
    const MgErr err = m_daZu ? m_daZu->FlattenDAZuForSaving(writer) : kNoErr;
    return err ? err : TDImp::FlattenTDForSaving(writer, index);
}

MgErr TDRefnumImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    // A refnum can't be saved without an id, since its parts are those of the id.
    return m_daZu ? m_daZu->FlattenDAZuPartsForSaving(writer) : kFailureErr;
}

MgErr TDRefnumImp::ConstructTD(TDDataReader* reader)
{
    ClearHash();
    // The id must exist before reading, as it is the id that interprets the saved parts.
    return m_daZu ? m_daZu->ConstructDAZu(reader) : kFailureErr;
}

TDImpPtr TDRefnumsFactory::CreateNewInstance(TDDataReader* reader, int16_t, MgErr& err)
{
    // The kind comes first in the saved parts, since it selects the factory that makes the
    // instance. An unknown kind gives null and sets err.
    const auto kind = RefnumKind(reader->ReadI16());
    if (TDRefnumFactory* const factory = RefnumFactoryOf(kind))
        return factory->CreateNewInstance(nullptr, reader->GetContext());
    DBG_REPORT(kDWarnInternal, "ConstructEltTD(): refnum kind " << kind << " is invalid.");
    err = kFailureErr;
    return nullptr;
}

// Comparison

static bool IsUndefinedDataLog(const TDImp& td) { return td.IsDataLogRef() && !td.DefinedType(0); }

uint32_t TDRefnumImp::CmpTD(const TDImp* other, CmpFlags flags, uint32_t) const
{
    // Tested before the type code, because a tag can be converted to a string although a string is
    // no refnum.
    if (IsRefnumTag() && other->IsString())
        return kDiffConvert;
    if (other->GetTypeCode() != kTCRefnum)
        return kDiffType;
    const RefnumKind mine = GetDAZuKind(), others = Refnum(*other).GetDAZuKind();
    if (mine == others)
        return RefnumCmpTD(&Refnum(*other), flags);
    if (IsRefnumTag() || other->IsRefnumTag())
        return kDiffRefnumKind;
    // Has to come before the test for generic refnums: a kRefUDClassInst doesn't match even a
    // generic one.
    if (mine == kRefUDClassInst || others == kRefUDClassInst)
        return kDiffType;
    if (mine != kRefGeneric && others != kRefGeneric)
        return kDiffRefnumKind;
    // Exactly one side is generic here. The condition picks the other one, which gives only a
    // slight difference unless it is a data log without a defined type.
    return IsUndefinedDataLog(mine == kRefGeneric ? *other : *this) ? kDiffRefnumKind : kDiffSlight;
}

uint32_t TDRefnumImp::CmpDAZuTD(const TDRefnumImp& other, CmpFlags flags, bool skipTags) const
{
    // Comes before the test for equal pointers, so two refnums that both lack an id still differ.
    if (!m_daZu || !other.m_daZu)
        return kDiffType;
    if (m_daZu == other.m_daZu || flags & kCmpAnyObject)
        return 0;
    // Only these two flags are passed on; the others have no effect on the ids. Without typedefs,
    // kDiffSmaller is removed from the result.
    const uint32_t result = CompareOMIds(m_daZu.Get(), other.m_daZu.Get(), flags & (kCmpNoTypedefs | kCmpConvertible), skipTags);
    return flags & kCmpNoTypedefs ? result & ~kDiffSmaller : result;
}

int32_t TDRefnumImp::CompareForSorting(const TDImp* other) const
{
    const TDRefnumImp& refnum = Refnum(*other);
    // Kinds come first, so that the ids compared below are of the same kind.
    if (const int32_t difference = GetDAZuKind() - refnum.GetDAZuKind())
        return difference;
    return m_daZu ? m_daZu->CompareForSorting(refnum.m_daZu.Get()) : 0;
}

// Data

int32_t TDRefnumImp::DefinedType(Bool32) const { return uint16_t(GetDAZuKind()) < kRefNone; }

int32_t TDRefnumImp::FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const
{
    // Plain refnums take four bytes, and so does a missing datum.
    if (!datum || !IsRefnumTag())
        return 4;
    // A name needs four bytes besides its own length: if the length is 7, this part is 11 bytes.
    int32_t size = 4 + gReferenceManagerForTDCore->ResourceObjNameLength(datum);
    if (IsUserDefinedTagFlattenRef())
        size += gObjectManagerForTDCore->GMFlatRefnumDataSizeFlatten(TDR(this), datum, 0, writer->GetDsp(), writer, writer->GetMode());
    return size;
}

void TDRefnumImp::ReadDatum(JQDataReader* reader, OrNull<void*> datum) const
{
    // Read even without a datum, so that the reader moves on.
    const uint32_t refnum = reader->ReadU32();
    if (!datum)
        return;
    IRefnumExchange* const others = reader->GetDataOptions()->refnums;
    // After an error the number can't be relied on. The version limit is inclusive: 0x06001FFF
    // gives 0, while 0x06002000 keeps its number.
    const bool leadsNowhere = !refnum || reader->GetError() || reader->GetVersion() <= kLastVersionWithOtherRefnums;
    *static_cast<uint32_t*>(datum) = leadsNowhere ? 0 : others ? others->Received(TDR(this), refnum) : refnum;
}

void TDRefnumImp::WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const
{
    const uint32_t refnum = datum ? *static_cast<const uint32_t*>(datum) : 0;
    IRefnumExchange* const others = writer->GetDataOptions()->refnums;
    // Refnum 0 means none, so it is written without asking the exchange. ReadDatum leaves out 0 in
    // the same way.
    writer->WriteU32(refnum && others ? others->Sent(TDR(this), refnum) : refnum);
}

MgErr TDRefnumImp::CopyData(const void* source, void* destination, int32_t, OrNull<const JQContext*> context) const
{
    *static_cast<uint32_t*>(destination) = *static_cast<const uint32_t*>(source);
    return kNoErr;
}

// Conversion

static constexpr char kPlainHex[] = "0x%x";

static MgErr RefuseKind(int16_t source, RefnumKind destination)
{
    DBG_REPORT(kDWarn, "CopyDataConvert refkind=" << DbgFmtHex(destination) << ", refkindSrc=" << DbgFmtHex(source));
    return kArgErr;
}

MgErr TDRefnumImp::ConvertToRefnum(const TDRefnumImp& destinationTD, const void* source, void* destination) const
{
    const int16_t from = GetDAZuKind(), to = destinationTD.GetDAZuKind();
    // Only a generic source may change its kind here; other refnums need a destination of their
    // own kind.
    if (from != kRefGeneric && from != to)
        return RefuseKind(from, RefnumKind(to));
    // RC refnums and others don't mix, even if the source is generic.
    if (IsRCRefnum() != destinationTD.IsRCRefnum())
        return RefuseConversion(this, &destinationTD, kPlainHex);
    // The qualified name bypasses overrides of CopyData, so just the 32-bit number is copied.
    return TDRefnumImp::CopyData(source, destination, 0, nullptr);
}

// Converts a refnum to the number of its session, which is stored in a 64-bit integer or an address.
MgErr TDRefnumImp::ConvertToSession(const TDImp& destinationTD, OrNull<const void*> source, void* destination, ConvertFlags flags) const
{
    if (!IsUserDefinedRef() && !IsOculRef())
        return RefuseConversion(this, &destinationTD, kPlainHex);
    // For a refnum that isn't user-defined, the number itself is the session. For user-defined
    // ones GMCookieToSesn replaces it below.
    uint32_t session = source ? *static_cast<const uint32_t*>(source) : 0;
    if (IsUserDefinedRef())
        if (const MgErr err = gObjectManagerForTDCore->GMCookieToSesn(source, &session, flags))
            return err;
    if (destinationTD.IsPtr())
        *static_cast<uint32_t*>(destination) = session;
    else
        *static_cast<uint64_t*>(destination) = session;
    return kNoErr;
}

MgErr TDRefnumImp::CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const
{
    const TDTypeCode to = destinationTD->GetTypeCode();
    // Handled before the switch, because only tags have an object name to turn into text.
    if (IsRefnumTag() && (to == kTCString || to == kTCTag))
        return gReferenceManagerForTDCore->CopyRsrcObjNameToStr(source, destination,
                                                                static_cast<const TDStringBaseImp*>(destinationTD)->GetSize());
    switch (to) {
    case kTCRefnum:
        return ConvertToRefnum(Refnum(*destinationTD), source, destination);
    case kTCInt64:
    case kTCUInt64:
    case kTCPtr:
        return ConvertToSession(*destinationTD, source, destination, flags);
    case kTCInt32:
    case kTCUInt32:
        // RC refnums have no plain integer form here; other refnums are copied as their number.
        return IsRCRefnum() ? RefuseConversion(this, destinationTD, kPlainHex) : TDRefnumImp::CopyData(source, destination, 0, nullptr);
    default: break;
    }
    // No conversion is left at this point. The two calls differ in what they report: generic
    // refnums report the types, others their kind.
    return GetDAZuKind() == kRefGeneric ? RefuseConversion(this, destinationTD) : RefuseKind(GetDAZuKind(), kRefGeneric);
}

// References

static TDImpPtr NewRefnum(const TDOMIdImpPtr& daZu)
{
    if (!daZu)
        return nullptr;
    // The factory is chosen by the kind of the id, so the class of the new refnum fits it. An
    // unknown kind is reported and gives a null reference.
    if (TDRefnumFactory* const factory = RefnumFactoryOf(daZu->GetKind()))
        return factory->CreateNewInstance(daZu, nullptr);
    DBG_REPORT(kDWarnInternal, "TDWRefnum(): for dazu kind " << uint16_t(daZu->GetKind()) << " is unimplemented");
    return nullptr;
}

TDWRefnum::TDWRefnum(const TDOMIdImpPtr& daZuOrNone) : TDWOfKind(NewRefnum(daZuOrNone)) {}
TDRRefnum::TDRRefnum(const TDROMId& daZuOrNone) : TDROfKind(TDWRefnum(daZuOrNone)) {}

TDROMId TDRRefnum::GetDAZu() const { return m_td ? TDROMId(Refnum(*m_td).GetDAZu()) : TDROMId(); }
RefnumKind TDRRefnum::GetDAZuKind() const { return m_td ? Refnum(*m_td).GetDAZuKind() : kRefNone; }

TDWOMId TDWRefnum::GetDAZu() const
{
    if (!m_td)
        return TDWOMId();
    // Asking for a writable id can already copy a checked-in one and store the copy in this
    // refnum. The result is null if there is no id or the copy fails.
    return TDWOMId(TDOMIdImpPtr(static_cast<TDRefnumImp&>(*m_td).OwnDAZu()));
}

MgErr TDWRefnum::SetDAZu(const TDROMId& daZuOrNone)
{
    // The call is virtual, so an RC refnum also moves its user data into the tag of the new id.
    return m_td ? static_cast<TDRefnumImp&>(*m_td).SetDAZu(daZuOrNone.GetDAZuImpPtr()) : kFailureErr;
}
