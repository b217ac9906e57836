// Refnums of sessions with instruments, and of classes that libraries define. Their type belongs to a context and may
// have user data. It may also contain the type of a tag; the user data then belong to the tag. Tags are flattened as
// the name of their object. Other refnums can't be flattened.
#pragma once
#include "types/kinds/refnums/TDRefnum.h"
#include "types/kinds/refnums/TDSessionDAZu.h"
#include "types/kinds/refnums/TDUserData.h"

// Functions of the object manager for the user data of its classes. *status becomes a set of differences as returned
// by CmpTD.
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

// Compares the user data of two types. Returns kArgErr and sets *status to 0 if there is no function for comparing
// them. Also returns kArgErr if the two contexts differ.
MgErr TDCallRCRefnumComparisonFunc(const TDROMId& id, OrNull<const JqVariant*> a, OrNull<const JqVariant*> b, OrNull<const JQContext*> contextA,
                                   OrNull<const JQContext*> contextB, int32_t* status);

class TDRCRefnumImp : public TDRefnumImp {
public:
    bool HasTagTD() const;
    // Returns a copy if the tag is writable. Null if there is none.
    TDImpPtr GetTagTD() const;
    // Returns the user data of the tag, which is checked in, or else those of the type itself. Null if there are
    // none.
    const JqVariant* GetUserData() const;
    // Both store a copy. They return kFailureErr if there is no OM id, kArgErr if the tag is null or can't have user
    // data, and kMemErr if memory is short. After an error the former user data remain.
    [[nodiscard]] MgErr SetUserData(OrNull<const JqVariant*> data);
    [[nodiscard]] MgErr SetTagTD(const TDImpPtr& tag);
    MgErr SetDAZu(const TDOMIdImpPtr& daZuOrNone) override;

    uint32_t ComputeHashValue() const override;
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    bool IsSameAs(const TDImp& other) const override;
    void MemberCloneOrCheckOut(TDImpPtr& instance) const override;
    void MemberCheckIn(TDImpPtr& instance) const override;
    MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructTD(TDDataReader* reader) override;
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
    int32_t CompareForSorting(const TDImp* other) const override;
    bool IsRCRefnum() const override { return true; }
    const JQContext* GetContext() const override { return m_context; }
    void SetContext(OrNull<const JQContext*> context) override;
    bool HoldsContext() const override { return true; }

    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override;
    int32_t DataShape(ShapeType shape) const override { return IsRefnumTag() && shape == kShapeIsHandle ? 2 : 0; }
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;  // always reads 0
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;

protected:
    using TDRefnumImp::TDRefnumImp;

    // Read and write the data of tags, which are names. Reading an unknown name sets an error.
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
    // Data acquisition tasks differ from other tags with the same OM id.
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

    // Called when the object manager starts. Replacing a function that was already set is reported.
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
    // Returns kFailureErr if refnums of this kind are not tags.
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
    // For a null reference, returns an OM id without names.
    TDRUserDefinedDAZu GetUserDefinedDAZu() const;
};

class TDWUDRefnum : public TDWOfKind<TDWRCRefnum, &TDImp::IsAnyUserDefinedRefKind> {
public:
    using TDWOfKind::TDWOfKind;
    TDWUserDefinedDAZu GetUserDefinedDAZu() const;
};
