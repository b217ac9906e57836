// References to type descriptors, one word each. Every function may be called on a null reference: it returns 0,
// false or null, or kFailureErr if it would change data or the descriptor. Exceptions are noted at the function.
#pragma once
#include "types/core/descriptors/TDCompare.h"
#include "types/core/descriptors/TDImp.h"
#include <concepts>
#include <functional>

class TDR;
class TDRAttribute;
class TDRName;
class TDRTypedef;
class TDW;

using TDRTraverseProc = TDTraverseValue (*)(const TDR& td, void* data);
using TDRShouldRecurseProc = bool (*)(const TDR& td);
// To replace the visited descriptor, store another one in `td` and set `replaced`. A checked-in descriptor can't be
// replaced: `td` is null for it.
using TDWTraverseProc = TDTraverseValue (*)(TDW& td, void* data, bool& replaced);
using TDWShouldRecurseProc = bool (*)(TDW& td);

// Read access to a descriptor. Threads may share a TDR if its descriptor is checked in.
class TDR {
public:
    TDR() = default;
    explicit TDR(OrNull<const TDImp*> td) : m_td(const_cast<TDImp*>(td)) {}
    // Keeps the descriptor as it is, without checking it in. The reference is null if `keep` is false.
    explicit TDR(const TDImpPtr& tdOrNone, bool keep = true) : m_td(keep ? tdOrNone : gNullImpPtr) {}
    explicit TDR(const TDW& tdOrNone);  // checks the descriptor in, as TDW::CheckIn does

    bool IsValid() const { return m_td.IsValid(); }
    explicit operator bool() const { return IsValid(); }
    const TDImpPtr& GetTDImpPtr() const { return m_td; }
    // Compares identity: true if both refer to one object. Equal checked-in descriptors always share one object;
    // equal writable ones don't.
    friend bool operator==(const TDR& a, const TDR& b) { return a.m_td == b.m_td; }

    TDW CloneOrCheckOut() const;  // a writable copy
    int32_t Accept(ITDVisitor* visitor) const;  // returns 0 if the reference is null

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

    // Layout. A null `target` stands for the platform that the engine runs on.
    int32_t DataSize(OrNull<ITargetPlatformAlignment*> target = nullptr) const { return m_td ? m_td->DataSizeCore(target) : 0; }
    // Rounds the offset up to the descriptor's alignment. A null reference returns it unchanged.
    int32_t AlignDatum(int32_t offset, OrNull<ITargetPlatformAlignment*> target = nullptr) const
    {
        return m_td ? m_td->AlignDatumCore(offset, target) : offset;
    }
    int32_t DefinedType(Bool32 fallback) const { return m_td ? m_td->DefinedType(fallback) : 0; }
    int32_t DataShapeOne() const { return m_td ? m_td->DataShape(kShapeHoldsHandles) : 0; }
    int32_t DataShapeZero() const { return m_td ? m_td->DataShape(kShapeIsHandle) : 0; }

    // Data. Functions that need a datum return kArgErr if it is missing.
    int32_t VerifyData(const void* datum, OrNull<const JQContext*> context) const;  // a null reference returns 0x100000
    // Stores the default value. Returns kArgErr if the reference is null.
    [[nodiscard]] MgErr InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const;
    MgErr DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const
    {
        return m_td ? m_td->DeflateData(datum, datumEnd, dispose) : kNoErr;
    }
    MgErr DeflateDatum(OrNull<void*> datum, Bool32 dispose) const;
    MgErr ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const;
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const { return m_td ? m_td->FlatDataSize(writer, datum) : 0; }
    bool IsFlatDataFixedSize() const { return m_td && m_td->IsFlatDataFixedSize(); }
    // Return the number of bytes read or written. They do nothing if *err is already set.
    int32_t ReadData(JQDataReader* reader, OrNull<void*> datum, int32_t count, MgErr* err) const;
    int32_t WriteData(JQDataWriter* writer, OrNull<const void*> datum, int32_t count, MgErr* err) const;
    [[nodiscard]] MgErr CopyData(const void* source, void* destination, OrNull<const JQContext*> context, CopyFlags flags) const;
    // Copies into a datum of another type, as far as the two kinds can be converted.
    [[nodiscard]] MgErr CopyDataConvert(const TDR& destinationTD, const void* source, void* destination, ConvertFlags flags) const;
    [[nodiscard]] MgErr ResetToDefaultData(void* datum) const;
    // Compares a datum that holds a class instance with another type. `differences` is a CmpResult, returned
    // unchanged for data of other kinds. *result becomes the descriptor that the comparison found, or else this one.
    int32_t CompareClassData(int32_t differences, const void* datum, const TDR& otherOrNone, TDR* result) const;

    // Comparison; TDCompare.h has the flags and results. A null reference equals only another null reference.
    uint32_t CmpTD(const TDR& otherOrNone, CmpFlags flags) const;
    uint32_t CmpTDThroughSingleClusters(const TDR& otherOrNone) const;
    int32_t CompareForSorting(const TDR& otherOrNone) const;  // negative if this descriptor comes first; null comes before all others

    // Visits this descriptor and all descriptors inside it.
    TDTraverseValue Traverse(TDRTraverseProc visit, OrNull<void*> argument, TDRShouldRecurseProc shouldRecurse) const;
    bool ContainsTypedef() const;
    bool HoldsContext() const;
    const JQContext* GetContext() const { return m_td ? m_td->GetContext() : nullptr; }  // of this descriptor itself, not of those inside it
    // Also changes checked-in descriptors. Call only while no other thread reads them.
    void SetContextRecursive(OrNull<const JQContext*> context) const;

    // Adds the descriptor to a writer's table of types, after the descriptors that it refers to.
    [[nodiscard]] MgErr FlattenTDForSaving(TDDataWriter* writer, OrNull<int32_t*> index) const;
    [[nodiscard]] MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const;

protected:
    void Hold(const TDImpPtr& td) { m_td = td; }  // for the constructors of TDROfKind

    TDImpPtr m_td;
};

// Write access to a descriptor under construction. A TDW never holds a checked-in descriptor and belongs to one
// thread. It doesn't convert to a TDR silently: CheckIn gives the shared descriptor, View the one under construction.
class TDW : protected TDR {
public:
    TDW() = default;
    // The reference is null if `keep` is false or the descriptor is checked in.
    explicit TDW(const TDImpPtr& tdOrNone, bool keep = true) : TDR(tdOrNone, keep && tdOrNone && !tdOrNone->IsCheckedIn()) {}

    // Returns the shared descriptor that equals this one, or GNullTD() for null.
    TDR CheckIn() const;
    // Returns the descriptor as it stands, to read it or to store a copy in a container.
    TDR View() const { return TDR(m_td); }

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
    // Ephemeralize and Unephemeralize return the former mark.
    int32_t Ephemeralize() { return m_td ? m_td->EphemeralizeTD(0) : 0; }
    int32_t Unephemeralize() { return m_td ? m_td->UnephemeralizeTD(0) : 0; }

    // Visits this descriptor and all inside it. It may replace any of them, also the one that this reference holds.
    TDTraverseValue Traverse(TDWTraverseProc visit, OrNull<void*> argument, TDWShouldRecurseProc shouldRecurse);
};

inline TDR::TDR(const TDW& tdOrNone) : TDR(tdOrNone.CheckIn()) {}

// Base classes for the references to one kind of descriptor. Such a reference is null unless its descriptor is of the
// kind, and it adds the functions of the kind. The parents are those in TDKinds.h:
//
//   class TDRCluster : public TDROfKind<TDRMultiContainer, &TDImp::IsClust> {
//   public:
//       using TDROfKind::TDROfKind;
//       int32_t GetEltOffset(...) const;
//   };
//   class TDWCluster : public TDWOfKind<TDWMultiContainer, &TDImp::IsClust> { ... };
//
// Add no further data members: visitors pass the reference on as its parent class. The test may also be a function
// that takes a const TDImp&, such as &TDHasTypeCode<kTCInt8>.
template <int32_t kCode> bool TDHasTypeCode(const TDImp& td) { return PlainTypeCode(td.GetTypeCode()) == kCode; }

template <class Parent, auto kIsKind> class TDROfKind : public Parent {
public:
    TDROfKind() = default;
    // Keep the descriptor as it is, without checking it in. The reference is null if `keep` is false or the
    // descriptor is of another kind.
    explicit TDROfKind(const TDImpPtr& tdOrNone, bool keep = true)
    {
        if (keep && tdOrNone && std::invoke(kIsKind, *tdOrNone))
            this->Hold(tdOrNone);
    }
    explicit TDROfKind(const TDR& tdOrNone, bool keep = true) : TDROfKind(tdOrNone.GetTDImpPtr(), keep) {}
    explicit TDROfKind(const TDW& tdOrNone) : TDROfKind(tdOrNone.CheckIn()) {}  // checks the descriptor in
};

template <class Parent, auto kIsKind> class TDWOfKind : public Parent {
public:
    TDWOfKind() = default;
    // The reference is null if `keep` is false, or if the descriptor is checked in or of another kind.
    explicit TDWOfKind(const TDImpPtr& tdOrNone, bool keep = true)
    {
        if (keep && tdOrNone && !tdOrNone->IsCheckedIn() && std::invoke(kIsKind, *tdOrNone))
            this->Hold(tdOrNone);
    }
    explicit TDWOfKind(const TDW& tdOrNone, bool keep = true) : TDWOfKind(tdOrNone.GetTDImpPtr(), keep) {}  // refers to the same object
};

// Writes the index of a descriptor that is in the writer's table of types. Returns false and writes nothing if it
// isn't there.
bool WriteTDIndex(const TDImp* td, TDDataWriter* writer);
