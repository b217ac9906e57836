// References to type descriptors, one word each. Every question may be asked of a null reference: it
// answers 0, false or null, and kFailureErr to what would change data or the descriptor, unless a line
// here says otherwise.
#pragma once
#include "types/core/descriptors/TDCompare.h"
#include "types/core/descriptors/TDImp.h"
#include <concepts>
#include <functional>

using ErrSoFar = MgErr;  // after an error nothing is done

class TDR;
class TDRAttribute;
class TDRName;
class TDRTypedef;
class TDW;

using TDRTraverseProc = TDTraverseValue (*)(const TDR& td, void* data);
using TDRShouldRecurseProc = bool (*)(const TDR& td);
// To replace the descriptor visited, store another in td and set replaced. A checked-in descriptor is
// shown as an empty td.
using TDWTraverseProc = TDTraverseValue (*)(TDW& td, void* data, bool& replaced);
using TDWShouldRecurseProc = bool (*)(TDW& td);

// To read. May be shared between threads when its descriptor is checked in.
class TDR {
public:
    TDR() = default;
    explicit TDR(OrNull<const TDImp*> td) : m_td(const_cast<TDImp*>(td)) {}
    // Does not check the descriptor in. Null when keep is false.
    explicit TDR(const TDImpPtr& tdOrNone, bool keep = true) : m_td(keep ? tdOrNone : gNullImpPtr) {}
    TDR(const TDImpPtr& tdOrNone, bool keep, int unused) : TDR(tdOrNone, keep) {}  // for TDROfKind
    static TDR Make(const TDImpPtr& tdOrNone, bool keep) { return TDR(tdOrNone, keep); }
    explicit TDR(const TDW& tdOrNone);  // checked in, as by TDW::CheckIn

    bool IsValid() const { return m_td.IsValid(); }
    explicit operator bool() const { return IsValid(); }
    const TDImpPtr& GetTDImpPtr() const { return m_td; }
    // The same object. Equal checked-in descriptors are the same object, writable ones are not.
    friend bool operator==(const TDR& a, const TDR& b) { return a.m_td == b.m_td; }

    TDW CloneOrCheckOut() const;  // a writable copy
    int32_t Accept(ITDVisitor* visitor) const;  // whether there was something to visit

    TDTypeCode GetTypeCode() const { return m_td ? m_td->GetTypeCode() : kTCNone; }
#define TD_PLAIN(name) bool name() const { return m_td && m_td->name(); }
#define TD_MODE(name) bool name(Bool32 anyInteger) const { return m_td && m_td->name(anyInteger); }
#define TD_FLAG(name, flag) TD_PLAIN(name)
    TD_PREDICATES(TD_PLAIN, TD_MODE, TD_FLAG)
#undef TD_PLAIN
#undef TD_MODE
#undef TD_FLAG
    bool HasEnum() const { return m_td && m_td->HasEnum(); }
    bool HasUnits() const { return m_td && m_td->HasUnits(); }

    // Label and typedef.
    bool HasName() const { return m_td && m_td->HasName(); }
    bool IsTypedef() const { return m_td && m_td->IsTypedef(); }
    int32_t HasMarkBit() const { return m_td ? m_td->HasMarkBit() : 0; }
    ConstPStr GetName() const { return m_td ? m_td->GetName() : gEmptyTDName; }
    [[nodiscard]] MgErr GetName(std::string& text) const { return m_td ? m_td->GetName(text) : kFailureErr; }
    TDRName GetNameAttr() const;
    TDRTypedef GetTypedef() const;
    TDRAttribute GetTypedefAttr() const;

    // Layout. Null as target means the one we run on.
    int32_t DataSize(OrNull<ITargetPlatformAlignment*> target = nullptr) const { return m_td ? m_td->DataSizeCore(target) : 0; }
    // The offset rounded up to the descriptor's alignment; as it is for null.
    int32_t AlignDatum(int32_t offset, OrNull<ITargetPlatformAlignment*> target = nullptr) const
    {
        return m_td ? m_td->AlignDatumCore(offset, target) : offset;
    }
    int32_t DefinedType(Bool32 fallback) const { return m_td ? m_td->DefinedType(fallback) : 0; }
    int32_t DataShapeOne() const { return m_td ? m_td->DataShape(kShapeHoldsHandles) : 0; }
    int32_t DataShapeZero() const { return m_td ? m_td->DataShape(kShapeIsHandle) : 0; }

    // Data. A missing datum is kArgErr.
    int32_t VerifyData(const void* datum, OrNull<const JQContext*> context) const;  // null: 0x100000
    [[nodiscard]] MgErr InflateDefData(void* datum, InflateKeepCode keep, bool clear) const;  // null: kArgErr; clear: an InflateClear
    MgErr DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const
    {
        return m_td ? m_td->DeflateData(datum, datumEnd, dispose) : kNoErr;
    }
    MgErr DeflateDatum(OrNull<void*> datum, Bool32 dispose) const;
    MgErr ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const;
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const { return m_td ? m_td->FlatDataSize(writer, datum) : 0; }
    bool IsFlatDataFixedSize() const { return m_td && m_td->IsFlatDataFixedSize(); }
    // The bytes read or written; nothing once *err is set.
    int32_t ReadData(JQDataReader* reader, OrNull<void*> datum, int32_t count, ErrSoFar* err) const;
    int32_t WriteData(JQDataWriter* writer, OrNull<const void*> datum, int32_t count, ErrSoFar* err) const;
    [[nodiscard]] MgErr CopyData(const void* source, void* destination, OrNull<const JQContext*> context, CopyFlags flags) const;
    // Into a datum of another descriptor, as far as the kinds can be converted.
    [[nodiscard]] MgErr CopyDataConvert(const TDR& destinationTD, const void* source, void* destination, ConvertFlags flags) const;
    [[nodiscard]] MgErr ResetToDefaultData(void* datum) const;
    // Result becomes the descriptor that the comparison finds, else this one.
    int32_t CompareClassData(int32_t differences, const void* datum, const TDR& otherOrNone, TDR* result) const;  // differences: a CmpResult, the answer for all but values of classes

    // Comparison; see TDCompare.h for flags and results. A null reference equals only another.
    uint32_t CmpTD(const TDR& otherOrNone, CmpFlags flags) const;
    uint32_t CmpTDThroughSingleClusters(const TDR& otherOrNone) const;
    int32_t CompareForSorting(const TDR& otherOrNone) const;  // negative: this one first; null comes first

    // This descriptor and all inside it.
    TDTraverseValue Traverse(TDRTraverseProc visit, OrNull<void*> argument, TDRShouldRecurseProc shouldRecurse) const;
    bool ContainsTypedef() const;
    bool HoldsContext() const;
    const JQContext* GetContext() const { return m_td ? m_td->GetContext() : nullptr; }  // this one's own
    // Changes checked-in descriptors too: only while nobody else reads them.
    void SetContextRecursive(OrNull<const JQContext*> context) const;

    // Into a writer's table of types, after the descriptors it refers to.
    [[nodiscard]] MgErr FlattenTDForSaving(TDDataWriter* writer, OrNull<int32_t*> index) const;
    [[nodiscard]] MgErr GetFlatSizeForSaving(SavedSizeSum* size, TDDataWriter* writer) const;

protected:
    TDImpPtr m_td;
};

// To change. Never holds a checked-in descriptor, and belongs to the thread that builds the descriptor. Whoever
// takes a TDR gets one of the two below, by name: the shared descriptor or the one under construction.
class TDW : protected TDR {
public:
    TDW() = default;
    // Null when keep is false or the descriptor is checked in.
    explicit TDW(const TDImpPtr& tdOrNone, bool keep = true) : TDR(tdOrNone, keep && tdOrNone && !tdOrNone->IsCheckedIn()) {}
    TDW(const TDImpPtr& tdOrNone, bool keep, int unused) : TDW(tdOrNone, keep) {}  // for TDWOfKind
    static TDW Make(const TDImpPtr& tdOrNone, bool keep) { return TDW(tdOrNone, keep); }

    TDR CheckIn() const;                   // to share: the stored equal; GNullTD() for null
    TDR View() const { return TDR(m_td); }  // to look, or to store a copy in a container: the descriptor as it stands

    using TDR::IsValid;
    using TDR::operator bool;
    using TDR::GetTDImpPtr;
    using TDR::CloneOrCheckOut;
    using TDR::Accept;
    using TDR::GetTypeCode;
#define TD_ASK(name, ...) using TDR::name;
    TD_PREDICATES(TD_ASK, TD_ASK, TD_ASK)
#undef TD_ASK
    using TDR::HasEnum;
    using TDR::HasUnits;
    using TDR::HasName;
    using TDR::IsTypedef;
    using TDR::HasMarkBit;
    using TDR::GetName;
    using TDR::GetNameAttr;
    using TDR::GetTypedef;
    using TDR::GetTypedefAttr;
    using TDR::SetContextRecursive;
    friend bool operator==(const TDW& a, const TDW& b) { return a.m_td == b.m_td; }

    [[nodiscard]] MgErr SetName(OrNull<const char*> text) { return m_td ? m_td->SetName(text) : kFailureErr; }
    [[nodiscard]] MgErr SetName(OrNull<ConstPStr> text) { return m_td ? m_td->SetName(text) : kFailureErr; }
    [[nodiscard]] MgErr SetName(const std::string& text) { return m_td ? m_td->SetName(text) : kFailureErr; }
    MgErr SetName(const TDRName& nameOrNone);
    MgErr ClearName() { return m_td ? m_td->ClearName() : kFailureErr; }
    MgErr SetTypedef(const TDRTypedef& typedefOrNone);
    MgErr ClearTypedef() { return m_td ? m_td->ClearTypedef() : kFailureErr; }
    MgErr SetMarkBit(bool mark);
    MgErr SetGenericness(bool generic);
    // The former mark.
    int32_t Ephemeralize() { return m_td ? m_td->EphemeralizeTD(0) : 0; }
    int32_t Unephemeralize() { return m_td ? m_td->UnephemeralizeTD(0) : 0; }

    // May replace descriptors inside this one, and the one that this reference holds.
    TDTraverseValue Traverse(TDWTraverseProc visit, OrNull<void*> argument, TDWShouldRecurseProc shouldRecurse);
};

inline TDR::TDR(const TDW& tdOrNone) : TDR(tdOrNone.CheckIn()) {}

// The references of a kind. Each holds a descriptor only if that is of the kind, and adds what the kind
// offers; parents are as in TDKinds.h:
//
//   class TDRCluster : public TDROfKind<TDRMultiContainer, &TDImp::IsClust> {
//   public:
//       using TDROfKind::TDROfKind;
//       int32_t GetEltOffset(...) const;
//   };
//   class TDWCluster : public TDWOfKind<TDWMultiContainer, &TDImp::IsClust> { ... };
//
// No further data members: visitors pass a reference on as one of the parent. The test may also be a
// function that takes a const TDImp&, such as &TDHasTypeCode<kTCInt8>.
template <int32_t kCode> bool TDHasTypeCode(const TDImp& td) { return PlainTypeCode(td.GetTypeCode()) == kCode; }

template <class Parent, auto kIsKind> class TDROfKind : public Parent {
public:
    TDROfKind() = default;
    // As they are, without check-in. Null when keep is false or the descriptor is of another kind.
    explicit TDROfKind(const TDImpPtr& tdOrNone, bool keep = true) : Parent(tdOrNone, keep && tdOrNone && std::invoke(kIsKind, *tdOrNone), 0) {}
    explicit TDROfKind(const TDR& tdOrNone, bool keep = true) : TDROfKind(tdOrNone.GetTDImpPtr(), keep) {}
    explicit TDROfKind(const TDW& tdOrNone) : TDROfKind(tdOrNone.CheckIn()) {}  // checked in

protected:
    // For kinds derived from this one, which have made the test.
    TDROfKind(const TDImpPtr& tdOrNone, bool keep, int unused) : Parent(tdOrNone, keep, 0) {}
};

template <class Parent, auto kIsKind> class TDWOfKind : public Parent {
public:
    TDWOfKind() = default;
    // Null when keep is false, or the descriptor is checked in or of another kind.
    explicit TDWOfKind(const TDImpPtr& tdOrNone, bool keep = true) : Parent(tdOrNone, keep && tdOrNone && std::invoke(kIsKind, *tdOrNone), 0) {}
    explicit TDWOfKind(const TDW& tdOrNone, bool keep = true) : TDWOfKind(tdOrNone.GetTDImpPtr(), keep) {}  // the same object

protected:
    TDWOfKind(const TDImpPtr& tdOrNone, bool keep, int unused) : Parent(tdOrNone, keep, 0) {}
};

// Writes the index of a descriptor that is in the writer's table of types; false, and nothing, for others.
bool WriteTDIndex(const TDImp* td, TDDataWriter* writer);
