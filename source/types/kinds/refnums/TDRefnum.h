// Refnums: numbers that stand for an object outside the data, such as a file, a connection or a queue; 0 stands for
// none. The descriptor's OM id says which class of objects, and its kind which class of descriptors.
#pragma once
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/kinds/refnums/TDOMId.h"

class TDRefnumImp : public TDImp {
public:
    const TDOMIdImpPtr& GetDAZu() const { return m_daZu; }
    RefnumKind GetDAZuKind() const { return m_daZu ? m_daZu->GetKind() : kRefNone; }
    // kArgErr: of another kind than the one it has.
    virtual MgErr SetDAZu(const TDOMIdImpPtr& daZuOrNone);
    virtual uint32_t RefnumCmpTD(const TDRefnumImp* other, CmpFlags flags) const { return 0; }  // CmpTD with one of the same kind

    uint32_t ComputeHashValue() const override;
    TDTypeCode GetTypeCode() const override { return kTCRefnum; }
    MgErr GetFlatSizeForSaving(SavedSizeSum* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    bool IsSameAs(const TDImp& other) const override;
    void MemberCloneOrCheckOut(TDImpPtr& instance) const override;
    void MemberCheckIn(TDImpPtr& instance) const override;
    int32_t UnephemeralizeTD(Bool32 onlyAsk) override;
    MgErr FlattenTDForSaving(TDDataWriter* writer, OrNull<int32_t*> index) const override;
    MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructTD(TDDataReader* reader) override;
    uint32_t CmpTD(const AnyTDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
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
    // To refnums of the same kind and to integers; those of kRefGeneric go to every kind, tags also to their name.
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;

protected:
    explicit TDRefnumImp(const TDOMIdImpPtr& daZu) : m_daZu(daZu) {}
    friend class TDWRefnum;
    // To change. Others may share a checked-in OM id: it is exchanged for a copy. Null: none, or no memory for the copy.
    TDOMIdImp* OwnDAZu();
    // For kinds whose OM ids say more than the kind: what RefnumCmpTD answers, as far as the flags ask for it.
    uint32_t CmpDAZuTD(const TDRefnumImp& other, CmpFlags flags, bool skipTags = false) const;

private:
    MgErr ConvertToRefnum(const TDRefnumImp& destinationTD, const void* source, void* destination) const;
    MgErr ConvertToSession(const TDImp& destinationTD, OrNull<const void*> source, void* destination, ConvertFlags flags) const;

    TDOMIdImpPtr m_daZu;
};

class TDRRefnum : public TDROfKind<TDR, &TDImp::IsRefnum> {
public:
    using TDROfKind::TDROfKind;
    explicit TDRRefnum(const TDROMId& daZuOrNone);  // checked in
    TDROMId GetDAZu() const;
    RefnumKind GetDAZuKind() const;
};

class TDWRefnum : public TDWOfKind<TDW, &TDImp::IsRefnum> {
public:
    using TDWOfKind::TDWOfKind;
    // Of the class that belongs to the OM id's kind; null, reported, when there is none.
    explicit TDWRefnum(const TDOMIdImpPtr& daZuOrNone);
    explicit TDWRefnum(const TDROMId& daZuOrNone) : TDWRefnum(daZuOrNone.GetDAZuImpPtr()) {}
    TDWOMId GetDAZu() const;  // to change; a shared one is exchanged for a copy first
    MgErr SetDAZu(const TDROMId& daZuOrNone);
};

// Reads the kind and leaves the rest to the factory of that kind.
class TDRefnumsFactory final : public TDTypeFactory {
public:
    TDImpPtr CreateNewInstance(TDDataReader* reader, FileTypeCode typeCode, MgErr& err) override;
};
inline constinit TDRefnumsFactory gRefnumFactory;
