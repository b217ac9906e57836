// Base class for the OM ids of refnums whose class has a name: sessions of instruments, event callbacks and
// user-defined refnums. Some also contain the type of the tag that names an object.
#pragma once
#include "types/kinds/refnums/TDHeldType.h"
#include "types/kinds/refnums/TDOMId.h"
#include "types/kinds/refnums/TDTag.h"
#include <optional>
#include <string>

class TDIOBaseDAZuImp : public TDOMIdImp {
public:
    const char* GetIOClassName() const { return m_className ? m_className->c_str() : nullptr; }  // null if there is none
    // Returns kMemErr, and keeps the former name, if memory is short.
    [[nodiscard]] MgErr SetIOClassName(OrNull<const char*> name);

    bool HasTagTD() const { return bool(m_tagTD); }
    TDImpPtr GetTagTD() const { return m_tagTD.Get(); }  // returns a copy if the tag is writable
    // Copies a writable type. Returns kArgErr if `td` is null, kMemErr if memory is short.
    [[nodiscard]] MgErr SetTagTD(const TDImpPtr& td);
    const JqVariant* GetTagTDUserData() const;           // null if there is no tag
    // Returns kArgErr, and reports it, if there is no tag.
    [[nodiscard]] MgErr SetTagTDUserData(OrNull<const JqVariant*> data);

    uint32_t ComputeHashValue() const override;
    bool IsSameAs(const TDOMIdImp& other) const override;
    // Copies the tag. NewInstance has already copied the names.
    void MemberCloneOrCheckOut(TDOMIdImp& instance) const override;
    void MemberCheckIn(TDOMIdImp& instance) const override;
    MgErr FlattenDAZuForSaving(TDDataWriter* writer) const override;
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const override;
    MgErr FlattenDAZuPartsForSaving(TDDataWriter* writer) const override;
    // Returns kFailureErr if the type of the tag doesn't exist.
    MgErr ConstructDAZu(TDDataReader* reader) override;
    int32_t UnephemeralizeTD(Bool32 onlyAsk) override;
    int32_t DefinedType(Bool32 fallback) const override { return m_tagTD ? m_tagTD.Imp()->DefinedType(fallback) : 0; }
    TDTraverseValue TraverseTD(TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse) override;
    int32_t CompareForSorting(const TDOMIdImp* other) const override;
    bool IsIOBaseDAZu() const override { return true; }

protected:
    explicit TDIOBaseDAZuImp(RefnumKind kind, OrNull<const char*> className = nullptr);

    // Used by the kinds to compare OM ids, with the flags of DAZuCmp. Class names are compared without regard to
    // case.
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
