// What the OM ids of refnums share whose class has a name: sessions of instruments, event callbacks and user-defined
// refnums. Some also carry the type of the tag that names an object.
#pragma once
#include "types/kinds/refnums/TDHeldType.h"
#include "types/kinds/refnums/TDOMId.h"
#include "types/kinds/refnums/TDTag.h"
#include <optional>
#include <string>

class TDIOBaseDAZuImp : public TDOMIdImp {
public:
    const char* GetIOClassName() const { return m_className ? m_className->c_str() : nullptr; }  // null: none
    [[nodiscard]] MgErr SetIOClassName(OrNull<const char*> name);                                // kMemErr: it keeps the former one

    bool HasTagTD() const { return bool(m_tagTD); }
    TDImpPtr GetTagTD() const { return m_tagTD.Get(); }  // a copy, unless it is checked in
    [[nodiscard]] MgErr SetTagTD(const TDImpPtr& td);    // kArgErr: null; kMemErr. A writable one is copied
    const JqVariant* GetTagTDUserData() const;           // null without a tag
    [[nodiscard]] MgErr SetTagTDUserData(OrNull<const JqVariant*> data);  // kArgErr, reported: there is no tag

    uint32_t ComputeHashValue() const override;
    bool IsSameAs(const TDOMIdImp& other) const override;
    void MemberCloneOrCheckOut(TDOMIdImp& instance) const override;  // the tag; names go with NewInstance
    void MemberCheckIn(TDOMIdImp& instance) const override;
    MgErr FlattenDAZuForSaving(TDDataWriter* writer) const override;
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const override;
    MgErr FlattenDAZuPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructDAZu(TDDataReader* reader) override;  // kFailureErr: no such tag type
    int32_t UnephemeralizeTD(Bool32 onlyAsk) override;
    int32_t DefinedType(Bool32 fallback) const override { return m_tagTD ? m_tagTD.Imp()->DefinedType(fallback) : 0; }
    TDTraverseValue TraverseTD(TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse) override;
    int32_t CompareForSorting(const TDOMIdImp* other) const override;
    bool IsIOBaseDAZu() const override { return true; }

protected:
    explicit TDIOBaseDAZuImp(RefnumKind kind, OrNull<const char*> className = nullptr);

    // For the comparisons of the kinds, with the flags of DAZuCmp. Class names are compared without regard to case.
    static bool CountsTags(DAZuCmpFlags flags);
    bool HasSameClassName(const TDIOBaseDAZuImp& other) const;
    uint32_t CmpTagsOfInstruments(const TDIOBaseDAZuImp& other, DAZuCmpFlags flags) const;

private:
    bool WritesTagTD(uint32_t version) const;

    std::optional<std::string> m_className;
    TDHeldType m_tagTD;
};

class TDRIOBaseDAZu : public TDROMIdOfKind<TDROMId, &TDOMIdImp::IsIOBaseDAZu> {
public:
    using TDROMIdOfKind::TDROMIdOfKind;
    const TDIOBaseDAZuImp* Imp() const { return static_cast<const TDIOBaseDAZuImp*>(m_id.Get()); }
    bool HasIOClassName() const { return GetIOClassName(); }
    const char* GetIOClassName() const { return m_id ? Imp()->GetIOClassName() : nullptr; }
    TDRTag GetTagTD() const { return m_id ? TDRTag(Imp()->GetTagTD()) : TDRTag(); }
};

class TDWIOBaseDAZu : public TDWOMIdOfKind<TDWOMId, &TDOMIdImp::IsIOBaseDAZu> {
public:
    using TDWOMIdOfKind::TDWOMIdOfKind;
    TDIOBaseDAZuImp* Imp() const { return static_cast<TDIOBaseDAZuImp*>(m_id.Get()); }
    [[nodiscard]] MgErr SetIOClassName(OrNull<const char*> name) { return m_id ? Imp()->SetIOClassName(name) : kFailureErr; }
};
