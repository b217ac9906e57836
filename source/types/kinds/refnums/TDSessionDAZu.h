// The OM ids of sessions. Sessions of instruments and event callbacks have a class name. User-defined refnums have a
// class name and a kind name.
#pragma once
#include "types/kinds/refnums/TDIOBaseDAZu.h"

using SessionRefnumKind = RefnumKind;  // kRefOcul, kRefVisa or kRefCallback

// A kind that libraries define: kRefUserDefined, kRefUserDefinedTag, kRefUserDefinedTagFlatten or
// kUserDefinedTagKind. kRefGeneric means none.
using UserDefinedRefnumKind = RefnumKind;

class TDIOOMIdImp : public TDIOBaseDAZuImp {
public:
    explicit TDIOOMIdImp(SessionRefnumKind kind, OrNull<const char*> className = nullptr) : TDIOBaseDAZuImp(kind, className) {}

    TDOMIdImpPtr NewInstance() const override { return new TDIOOMIdImp(GetKind(), GetIOClassName()); }
    void Accept(ITDVisitor* visitor) override;
    uint32_t DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags flags) const override;
    bool IsIOOMId() const override { return true; }
};

class TDUserDefinedDAZuImp : public TDIOBaseDAZuImp {
public:
    explicit TDUserDefinedDAZuImp(UserDefinedRefnumKind kind, OrNull<const char*> kindName = nullptr, OrNull<const char*> className = nullptr);

    const char* GetUDKindName() const { return m_kindName ? m_kindName->c_str() : nullptr; }  // null if there is none
    // Returns kMemErr, and keeps the former name, if memory is short.
    [[nodiscard]] MgErr SetUDKindName(OrNull<const char*> name);

    uint32_t ComputeHashValue() const override;
    bool IsSameAs(const TDOMIdImp& other) const override;
    TDOMIdImpPtr NewInstance() const override { return new TDUserDefinedDAZuImp(GetKind(), GetUDKindName(), GetIOClassName()); }
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const override;
    MgErr FlattenDAZuPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructDAZu(TDDataReader* reader) override;
    void Accept(ITDVisitor* visitor) override;
    int32_t CompareForSorting(const TDOMIdImp* other) const override;
    uint32_t DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags flags) const override;
    bool IsUserDefinedDAZu() const override { return true; }

private:
    uint32_t CmpClasses(const TDUserDefinedDAZuImp& other, DAZuCmpFlags flags) const;

    std::optional<std::string> m_kindName;
};

class TDRIOOMId : public TDROMIdOfKind<TDRIOBaseDAZu, &TDOMIdImp::IsIOOMId> {
public:
    using TDROMIdOfKind::TDROMIdOfKind;
};

class TDWIOOMId : public TDWOMIdOfKind<TDWIOBaseDAZu, &TDOMIdImp::IsIOOMId> {
public:
    using TDWOMIdOfKind::TDWOMIdOfKind;
};

class TDRUserDefinedDAZu : public TDROMIdOfKind<TDRIOBaseDAZu, &TDOMIdImp::IsUserDefinedDAZu> {
public:
    using TDROMIdOfKind::TDROMIdOfKind;
    TDRUserDefinedDAZu(UserDefinedRefnumKind kind, OrNull<const char*> kindName, OrNull<const char*> className);
    const char* GetUDKindName() const { return m_id ? static_cast<const TDUserDefinedDAZuImp&>(*m_id).GetUDKindName() : nullptr; }
    bool HasUDKindName() const { return GetUDKindName(); }
};

class TDWUserDefinedDAZu : public TDWOMIdOfKind<TDWIOBaseDAZu, &TDOMIdImp::IsUserDefinedDAZu> {
public:
    using TDWOMIdOfKind::TDWOMIdOfKind;
    TDWUserDefinedDAZu(UserDefinedRefnumKind kind, OrNull<const char*> kindName, OrNull<const char*> className);
    const char* GetUDKindName() const { return m_id ? static_cast<const TDUserDefinedDAZuImp&>(*m_id).GetUDKindName() : nullptr; }
    [[nodiscard]] MgErr SetUDKindName(OrNull<const char*> name)
    {
        return m_id ? static_cast<TDUserDefinedDAZuImp&>(*m_id).SetUDKindName(name) : kFailureErr;
    }
};

using TDIOOMIdFactory = TDOMIdFactoryOf<TDIOOMIdImp>;
using TDUserDefinedDAZuFactory = TDOMIdFactoryOf<TDUserDefinedDAZuImp>;
inline constinit TDIOOMIdFactory gIOOMIdFactory;
inline constinit TDUserDefinedDAZuFactory gUserDefinedDAZuFactory;
