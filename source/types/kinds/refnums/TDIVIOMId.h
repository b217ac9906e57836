// The OM ids of IVI sessions. They consist of a class of instrument drivers and the classes that it combines.
#pragma once
#include "types/kinds/refnums/TDIOBaseDAZu.h"
#include <vector>

struct TDIVISubType {
    int16_t code = 0;
    TDROMId id;  // of any kind
};

class TDIVIOMIdImp : public TDIOBaseDAZuImp {
public:
    explicit TDIVIOMIdImp(OrNull<const char*> className = nullptr) : TDIOBaseDAZuImp(kRefIVI, className ? className : "IVI") {}

    // Copies a writable OM id. Returns kArgErr if there is no OM id, kMemErr if memory is short.
    [[nodiscard]] MgErr AddSubType(const TDIVISubType& subType);
    uint32_t GetNumSubTypes() const { return m_subTypes.size(); }
    TDIVISubType GetSubType(uint32_t index) const;  // returns an empty one if there is no such sub-type

    uint32_t ComputeHashValue() const override;
    bool IsSameAs(const TDOMIdImp& other) const override;
    TDOMIdImpPtr NewInstance() const override { return new TDIVIOMIdImp(GetIOClassName()); }
    void MemberCloneOrCheckOut(TDOMIdImp& instance) const override;
    void MemberCheckIn(TDOMIdImp& instance) const override;
    MgErr FlattenDAZuForSaving(TDDataWriter* writer) const override;
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const override;
    MgErr FlattenDAZuPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructDAZu(TDDataReader* reader) override;
    void Accept(ITDVisitor* visitor) override;
    int32_t CompareForSorting(const TDOMIdImp* other) const override;
    uint32_t DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags flags) const override;  // ignores the sub-types
    bool IsIVIOMId() const override { return true; }

private:
    std::vector<TDIVISubType> m_subTypes;
};

class TDRIVIOMId : public TDROMIdOfKind<TDRIOBaseDAZu, &TDOMIdImp::IsIVIOMId> {
public:
    using TDROMIdOfKind::TDROMIdOfKind;
    uint32_t GetNumSubTypes() const { return m_id ? static_cast<const TDIVIOMIdImp&>(*m_id).GetNumSubTypes() : 0; }
    TDIVISubType GetSubType(uint32_t index) const { return m_id ? static_cast<const TDIVIOMIdImp&>(*m_id).GetSubType(index) : TDIVISubType(); }
};

class TDWIVIOMId : public TDWOMIdOfKind<TDWIOBaseDAZu, &TDOMIdImp::IsIVIOMId> {
public:
    using TDWOMIdOfKind::TDWOMIdOfKind;
    [[nodiscard]] MgErr AddSubType(const TDIVISubType& subType) { return m_id ? static_cast<TDIVIOMIdImp&>(*m_id).AddSubType(subType) : kFailureErr; }
};

using TDIVIOMIdFactory = TDOMIdFactoryOf<TDIVIOMIdImp>;
inline constinit TDIVIOMIdFactory gIVIOMIdFactory;
