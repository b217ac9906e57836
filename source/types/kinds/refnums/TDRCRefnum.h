// Refnums of sessions: of instruments, and of classes that others define. Their type belongs to a context, may carry user
// data, and may have the type of a tag; then the user data belong to the tag. Tags travel by the name of their object,
// other refnums don't travel at all.
#pragma once
#include "types/kinds/refnums/TDRefnum.h"
#include "types/kinds/refnums/TDSessionDAZu.h"
#include "types/kinds/refnums/TDUserData.h"

// What the object manager knows about the user data of its classes. *status becomes a set of differences as of CmpTD.
using CompareUserDataProc = MgErr (*)(const TDROMId& id, const JqVariant* a, const JqVariant* b, const JQContext* contextA,
                                      const JQContext* contextB, int32_t* status);
using WidenUserDataProc = MgErr (*)(const TDROMId& id, const JqVariant* a, const JqVariant* b, const JQContext* contextA,
                                    const JQContext* contextB, JqVariant* result, int32_t* status);
using UserDataErrorProc = MgErr (*)(const TDROMId& id, const JqVariant* a, const JqVariant* b, const JQContext* contextA,
                                    const JQContext* contextB, LStrHandle* message);
using HasEmbeddedDataTypeProc = MgErr (*)(const TDROMId& id, const JqVariant* data, const JQContext* context, int32_t* has);
using GetEmbeddedDataTypeProc = MgErr (*)(const TDROMId& id, const JqVariant* data, const JQContext* context, TDR* type);
using SetEmbeddedDataTypeProc = MgErr (*)(const TDROMId& id, JqVariant** data, const JQContext* context, const TDW& type);
struct RCRefnumProcs {
    CompareUserDataProc compare;
    WidenUserDataProc widen;
    UserDataErrorProc userDataError;
    HasEmbeddedDataTypeProc hasEmbeddedDataType;
    GetEmbeddedDataTypeProc getEmbeddedDataType;
    SetEmbeddedDataTypeProc setEmbeddedDataType;
};
inline constinit RCRefnumProcs gRCRefnumProcs = {};

// kArgErr, with status 0, when nobody can compare them.
MgErr TDCallRCRefnumComparisonFunc(const TDROMId& id, OrNull<const JqVariant*> a, OrNull<const JqVariant*> b, OrNull<const JQContext*> contextA,
                                   OrNull<const JQContext*> contextB, int32_t* status);  // kArgErr unless both have one context

class TDRCRefnumImp : public TDRefnumImp {
public:
    bool HasTagTD() const;
    TDImpPtr GetTagTD() const;  // a copy, unless it is checked in; may be null
    // The tag's, which is checked in, or the type's own; null: none.
    const JqVariant* GetUserData() const;
    // Keep copies. kFailureErr: no OM id; kArgErr: a null tag, or one that takes no user data; kMemErr. After an error the
    // former user data are still there.
    [[nodiscard]] MgErr SetUserData(OrNull<const JqVariant*> data);
    [[nodiscard]] MgErr SetTagTD(const TDImpPtr& tag);
    MgErr SetDAZu(const TDOMIdImpPtr& daZuOrNone) override;

    uint32_t ComputeHashValue() const override;
    MgErr GetFlatSizeForSaving(SavedSizeSum* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    bool IsSameAs(const TDImp& other) const override;
    void MemberCloneOrCheckOut(TDImpPtr& instance) const override;
    void MemberCheckIn(TDImpPtr& instance) const override;
    MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructTD(TDDataReader* reader) override;
    uint32_t CmpTD(const AnyTDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
    int32_t CompareForSorting(const TDImp* other) const override;
    bool IsRCRefnum() const override { return true; }
    const JQContext* GetContext() const override { return m_context; }
    void SetContext(OrNull<const JQContext*> context) override;
    bool HoldsContext() const override { return true; }

    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override;
    int32_t DataShape(ShapeType shape) const override { return IsRefnumTag() && shape == kShapeIsHandle ? 2 : 0; }
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;  // always 0
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;

protected:
    using TDRefnumImp::TDRefnumImp;

    // The data of tags. An unknown name ends the reading with an error.
    void ReadName(JQDataReader* reader, OrNull<void*> datum) const;
    void WriteName(JQDataWriter* writer, OrNull<const void*> datum) const;

private:
    MgErr GiveUserDataToTag();
    void CopyMembers(TDImpPtr& copy) const;
    bool HasOtherUserData(const TDRCRefnumImp& other) const;

    const JQContext* m_context = nullptr;
    TDUserData m_userData;
};

class TDIORefnumImp : public TDRCRefnumImp {
public:
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const override;
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;
    uint32_t RefnumCmpTD(const TDRefnumImp* other, CmpFlags flags) const override { return CmpDAZuTD(*other, flags); }
    bool IsIORefnum() const override { return true; }

protected:
    using TDRCRefnumImp::TDRCRefnumImp;
};

class TDUDRefnumImp : public TDRCRefnumImp {
public:
    // Tasks of data acquisition are not the tags that have the same OM id.
    bool IsSameAs(const TDImp& other) const override { return IsSampraRef() == other.IsSampraRef() && TDRCRefnumImp::IsSameAs(other); }
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;
    uint32_t RefnumCmpTD(const TDRefnumImp* other, CmpFlags flags) const override;
    bool IsAnyUserDefinedRefKind() const override { return true; }

protected:
    using TDRCRefnumImp::TDRCRefnumImp;
};

class TDRRCRefnum : public TDROfKind<TDRRefnum, &TDImp::IsRCRefnum> {
public:
    using TDROfKind::TDROfKind;
    const TDRCRefnumImp* Imp() const { return static_cast<const TDRCRefnumImp*>(m_td.Get()); }
    TDRTag GetTagTD() const { return m_td ? TDRTag(Imp()->GetTagTD()) : TDRTag(); }
    const JqVariant* GetUserData() const { return m_td ? Imp()->GetUserData() : nullptr; }
    TDRIOBaseDAZu GetIOBaseDAZu() const { return TDRIOBaseDAZu(GetDAZu()); }

    // The object manager's start. To replace another function is reported.
    static void SetComparisonFunc(OrNull<CompareUserDataProc> proc);
    static void SetWidenFunc(WidenUserDataProc proc);
    static void SetGetUserDataErrorFunc(UserDataErrorProc proc);
    static void SetHasEmbeddedDataTypeProc(HasEmbeddedDataTypeProc proc);
    static void SetGetEmbeddedDataTypeProc(GetEmbeddedDataTypeProc proc);
    static void SetSetEmbeddedDataTypeProc(SetEmbeddedDataTypeProc proc);
};

class TDWRCRefnum : public TDWOfKind<TDWRefnum, &TDImp::IsRCRefnum> {
public:
    using TDWOfKind::TDWOfKind;
    TDRCRefnumImp* Imp() const { return static_cast<TDRCRefnumImp*>(m_td.Get()); }
    [[nodiscard]] MgErr SetUserData(OrNull<const JqVariant*> data) { return m_td ? Imp()->SetUserData(data) : kArgErr; }
    // kFailureErr: refnums of this kind are no tags.
    [[nodiscard]] MgErr SetTagTD(const TDR& tag) { return IsRefnumTag() ? Imp()->SetTagTD(tag.GetTDImpPtr()) : kFailureErr; }
    TDWIOBaseDAZu GetIOBaseDAZu() const { return TDWIOBaseDAZu(GetDAZu()); }
};

class TDRIORefnum : public TDROfKind<TDRRCRefnum, &TDImp::IsIORefnum> {
public:
    using TDROfKind::TDROfKind;
};

class TDWIORefnum : public TDWOfKind<TDWRCRefnum, &TDImp::IsIORefnum> {
public:
    using TDWOfKind::TDWOfKind;
};

class TDRUDRefnum : public TDROfKind<TDRRCRefnum, &TDImp::IsAnyUserDefinedRefKind> {
public:
    using TDROfKind::TDROfKind;
    TDRUserDefinedDAZu GetUserDefinedDAZu() const;  // one without names for a null reference
};

class TDWUDRefnum : public TDWOfKind<TDWRCRefnum, &TDImp::IsAnyUserDefinedRefKind> {
public:
    using TDWOfKind::TDWOfKind;
    TDWUserDefinedDAZu GetUserDefinedDAZu() const;
};
