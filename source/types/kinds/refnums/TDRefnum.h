// Refnums: numbers that stand for an object outside the data, such as a file, a connection or a queue. 0 stands for
// no object. The OM id of the descriptor gives the class of the objects, and the kind of the OM id determines the
// class of the descriptor.
#pragma once
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/kinds/refnums/TDOMId.h"

class TDRefnumImp : public TDImp {
public:
    const TDOMIdImpPtr& GetDAZu() const { return m_daZu; }
    RefnumKind GetDAZuKind() const { return m_daZu ? m_daZu->GetKind() : kRefNone; }
    // Returns kArgErr if the new OM id is of another kind than the present one.
    virtual MgErr SetDAZu(const TDOMIdImpPtr& daZuOrNone);
    // Like CmpTD, but called only if both refnums are of the same kind.
    virtual uint32_t RefnumCmpTD(const TDRefnumImp* other, CmpFlags flags) const { return 0; }

    uint32_t ComputeHashValue() const override;
    TDTypeCode GetTypeCode() const override { return kTCRefnum; }
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    bool IsSameAs(const TDImp& other) const override;
    void MemberCloneOrCheckOut(TDImpPtr& instance) const override;
    void MemberCheckIn(TDImpPtr& instance) const override;
    int32_t UnephemeralizeTD(Bool32 onlyAsk) override;
    MgErr FlattenTDForSaving(TDDataWriter* writer, OrNull<int32_t*> index) const override;
    MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructTD(TDDataReader* reader) override;
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
    int32_t CompareForSorting(const TDImp* other) const override;
    bool IsRefnum() const override { return true; }
    TDTraverseValue TraverseTD(TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse, TDImpPtr* replacementInOut) override;
    const JQContext* GetContext() const override { return m_daZu ? m_daZu->GetContext() : nullptr; }
    void SetContext(OrNull<const JQContext*> context) override;
    bool HoldsContext() const override { return m_daZu && m_daZu->HoldsContext(); }

    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override { return 4; }
    int32_t DefinedType(Bool32 fallback) const override;
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const override;
    bool IsFlatDataFixedSize() const override { return !IsRefnumTag() && !IsUDClassInst(); }
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
    // Converts to refnums of the same kind and to integers. Refnums of kRefGeneric convert to every kind, and tags
    // also to their name.
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;

protected:
    explicit TDRefnumImp(const TDOMIdImpPtr& daZu) : m_daZu(daZu) {}
    friend class TDWRefnum;
    // Returns the OM id for writing. A checked-in OM id may be shared, so it is replaced by a copy first. Returns
    // null if there is no OM id, or no memory for the copy.
    TDOMIdImp* OwnDAZu();
    // Implements RefnumCmpTD for kinds whose OM ids have details of their own. Compares the OM ids as far as the
    // flags ask for it.
    uint32_t CmpDAZuTD(const TDRefnumImp& other, CmpFlags flags, bool skipTags = false) const;

private:
    MgErr ConvertToRefnum(const TDRefnumImp& destinationTD, const void* source, void* destination) const;
    MgErr ConvertToSession(const TDImp& destinationTD, OrNull<const void*> source, void* destination, ConvertFlags flags) const;

    TDOMIdImpPtr m_daZu;
};

class TDRRefnum : public TDROfKind<TDR, &TDImp::IsRefnum> {
public:
    using TDROfKind::TDROfKind;
    explicit TDRRefnum(const TDROMId& daZuOrNone);  // the result is checked in
    TDROMId GetDAZu() const;
    RefnumKind GetDAZuKind() const;
};

class TDWRefnum : public TDWOfKind<TDW, &TDImp::IsRefnum> {
public:
    using TDWOfKind::TDWOfKind;
    // Creates the class of descriptor that belongs to the OM id's kind. The reference is null, and this is reported,
    // if there is none.
    explicit TDWRefnum(const TDOMIdImpPtr& daZuOrNone);
    explicit TDWRefnum(const TDROMId& daZuOrNone) : TDWRefnum(daZuOrNone.GetDAZuImpPtr()) {}
    // Returns the OM id for writing. A shared one is replaced by a copy first.
    TDWOMId GetDAZu() const;
    MgErr SetDAZu(const TDROMId& daZuOrNone);
};

// Reads the kind of the refnum; the factory of that kind reads the rest.
class TDRefnumsFactory final : public TDTypeFactory {
public:
    TDImpPtr CreateNewInstance(TDDataReader* reader, int16_t typeCode, MgErr& err) override;
};
inline constinit TDRefnumsFactory gRefnumFactory;
