/*
 * Implements what OM ids of all kinds share. CheckIn turns a writable id into the one shared
 * instance kept in the dictionary, and CloneOrCheckOut leads back to a writable copy; both create
 * an empty instance and let the virtual member functions fill it. Loading picks a factory by the
 * saved kind, and comparison makes sure that the kinds agree before the virtual DAZuCmpCore runs.
 */
#include "types/kinds/refnums/TDOMId.h"
#include "core/DebugStream.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/core/descriptors/TDTraverse.h"

// Last versions without certain kinds of refnum
static constexpr uint32_t kLastVersionWithoutVantrelFile = 0x08008005;
static constexpr uint32_t kLastVersionWithoutDataValue = 0x08208002;

Dictionary<TDOMIdImp>& GDAZuDictionary()
{
    // Never deleted, so it outlives static objects that may still refer to OM ids while the
    // program ends.
    static Dictionary<TDOMIdImp>& dictionary = *new Dictionary<TDOMIdImp>("DAZu");
    return dictionary;
}

// The stored hash is only valid for an id that is checked in. A writable one can also change through the descriptors inside it.
uint32_t TDOMIdImp::GetHashValue() const { return IsCheckedIn() && HasHash() ? KeptHash() : ComputeAndKeepHash(); }

TDOMIdImpPtr TDOMIdImp::CheckIn() const
{
    if (TDOMIdImpPtr stored = GDAZuDictionary().Find(*this))
        return stored;
    TDOMIdImpPtr instance = NewInstance();
    if (!instance)
        return nullptr;
    // The parts are checked in before the instance enters the dictionary, so that it is complete
    // when others can find it.
    MemberCheckIn(*instance);
    if (GDAZuDictionary().CheckIn(instance))
        throw std::bad_alloc();
    return instance;
}

TDOMIdImpPtr TDOMIdImp::CloneOrCheckOut() const
{
    TDOMIdImpPtr clone = NewInstance();
    if (clone)
        MemberCloneOrCheckOut(*clone);
    return clone;
}

int32_t TDOMIdImp::UnephemeralizeTD(int32_t)
{
    ClearHash();
    return 0;
}

// Saving

MgErr TDOMIdImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter*) const
{
    *size = 2;
    return kNoErr;
}

MgErr TDOMIdImp::FlattenDAZuPartsForSaving(TDDataWriter* writer) const
{
    // Fails before anything is written, because this kind has no substitute in older versions.
    if (m_kind == kRefVantrelFile && writer->GetVersion() <= kLastVersionWithoutVantrelFile) {
        DBG_REPORT(kDWarn, "Writing type that did not exist in previous version");
        return kFailureErr;
    }
    // Older versions get a queue instead: version 0x08208002 is written with kRefQueue, 0x08208003
    // with the kind itself.
    const bool asQueue = m_kind == kRefDataValue && writer->GetVersion() <= kLastVersionWithoutDataValue;
    writer->WriteI16(asQueue ? kRefQueue : m_kind);
    return kNoErr;
}

TDOMIdImpPtr ConstructEltDAZu(TDDataReader* reader)
{
    const auto kind = RefnumKind(reader->ReadI16());
    TDOMIdFactory* const factory = DAZuFactoryOf(kind);
    if (!factory) {
        DBG_REPORT(kDWarnInternal, "ConstructEltDAZu(): dazu kind " << kind << " is invalid.");
        return nullptr;
    }
    const TDOMIdImpPtr id = factory->CreateNewInstance(kind, reader->GetContext());
    // ConstructDAZu returns zero on success. After an error the partly read id is dropped and null
    // returned.
    return id && !id->ConstructDAZu(reader) ? id : nullptr;
}

// Comparison

uint32_t TDOMIdImp::DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags) const
{
    DBG_REPORT(kDWarnInternal, "DAZuCmp: unrecognized DAZuKind " << DbgFmtHex(uint16_t(m_kind), "0x%04x"));
    return kDiffClass;
}

uint32_t DAZuCmp(const TDOMIdImp* a, OrNull<const TDOMIdImp*> b, DAZuCmpFlags flags)
{
    // Overrides of DAZuCmpCore cast `other` to their own class, so ids of different kinds must not
    // get that far.
    const bool isOfOneKind = b && a->GetKind() == b->GetKind() && a->IsBasicDAZu() == b->IsBasicDAZu();
    return isOfOneKind ? a->DAZuCmpCore(b, flags) : kDiffRefnumKind;
}

uint32_t CompareOMIds(const TDOMIdImp* a, OrNull<const TDOMIdImp*> b, bool allowRelated, bool skipTags)
{
    // With allowRelated and without skipTags, for example, the flags are 0x1 + 0x2 = 0x3.
    return DAZuCmp(a, b, kDAZuOfTypes | (allowRelated ? kDAZuAllowRelated : 0) | (skipTags ? kDAZuSkipTags : 0));
}

static uint32_t Compare(const TDROMId& a, const TDROMId& b, DAZuCmpFlags flags)
{
    // A null `a` gives kDiffType without looking at `b`; a null `b` gives kDiffRefnumKind through
    // DAZuCmp.
    return a ? DAZuCmp(a.GetDAZuImpPtr().Get(), b.GetDAZuImpPtr().Get(), flags) : kDiffType;
}

uint32_t TDROMId::Compare(const TDROMId& otherOrNone) const { return ::Compare(*this, otherOrNone, 0); }
uint32_t TDROMId::CompareWithoutTags(const TDROMId& otherOrNone) const { return ::Compare(*this, otherOrNone, kDAZuClassesOnly); }

// References

TDROMId::TDROMId(const TDWOMId& id) : TDROMId(id.CheckIn())
{
    if (!id)
        DBG_REPORT(kDPrintf, "bad");
}

int32_t TDROMId::Accept(ITDVisitor* visitor) const
{
    if (m_id)
        m_id->Accept(visitor);
    return m_id.IsValid();
}

TDTraverseValue TDWOMId::SetContext(OrNull<const JQContext*> context)
{
    if (!m_id)
        return kTDTraverseOn;
    // The id itself comes first, then the descriptors inside it. The traversal takes a plain void
    // pointer as its argument, hence the const_cast.
    m_id->SetContext(context);
    return m_id->TraverseTD(TDSetContextRecursive, const_cast<JQContext*>(context), TDShouldRecurse_Always);
}
