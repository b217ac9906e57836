// OM ids: which class of objects a refnum type refers to. A refnum descriptor carries one, whose kind is the kind of
// the refnum; richer kinds tell the classes of one kind apart.
//
// Like descriptors they are writable while they are built, and shared and immutable once checked in.
#pragma once
#include "types/core/descriptors/Dictionary.h"
#include "types/core/descriptors/TDVisitor.h"
#include "types/kinds/refnums/RefnumKinds.h"

// How OM ids are compared: of DAZuCompareFlags, added up.
using DAZuCmpFlags = int32_t;

// The questions that every OM id answers about its kind.
#define TD_OMID_PREDICATES(X) \
    X(IsBasicDAZu) \
    X(IsIOBaseDAZu) \
    X(IsIOOMId) \
    X(IsIVIOMId) \
    X(IsUserDefinedDAZu) \
    X(IsEventRegDAZu) \
    X(IsVarConfDAZu) \
    X(IsContainerBaseDAZu) \
    X(IsContainerDAZu) \
    X(IsJQObjDAZu) \
    X(IsJQObjAppDAZu) \
    X(IsJQObjKQOMId) \
    X(IsJQObjStrictKQOMId) \
    X(IsJQObjControlDAZu) \
    X(IsJQObjStrictControlDAZu) \
    X(IsJQObjProjectDAZu) \
    X(IsJQObjSceneDAZu) \
    X(IsDotNetDAZu) \
    X(IsUDClassInstDAZu) \
    X(IsAutoDAZu) \
    X(IsDataLogFileRefType) \
    X(IsJQObjJQTargetDAZu)

class TDOMIdImp : public TDRefCountedHashedObj {
public:
    RefnumKind GetKind() const { return m_kind; }
    bool IsCheckedIn() const { return m_flags & kTDCheckedIn; }
    TDOMIdImpPtr CheckIn() const;          // the shared equal of this. Throws std::bad_alloc.
    TDOMIdImpPtr CloneOrCheckOut() const;  // a writable copy; null when none could be made

    uint32_t GetHashValue() const override;  // kept only once checked in

    // What kinds override. Each of these adds the kind's own part to its base's.
    uint32_t ComputeHashValue() const override { return m_kind * m_kind; }
    virtual bool IsSameAs(const TDOMIdImp& other) const { return m_kind == other.m_kind; }
    virtual TDOMIdImpPtr NewInstance() const = 0;  // empty and writable, of the same kind
    virtual void MemberCloneOrCheckOut(TDOMIdImp& instance) const { instance.m_flags = m_flags & ~kTDCheckedIn; }
    virtual void MemberCheckIn(TDOMIdImp& instance) const { instance.m_flags = m_flags | kTDCheckedIn; }

    // Saving. First the descriptors inside go into the writer's table of types, then the size, which is stored in
    // *size, and the parts; ConstructDAZu reads those behind the kind.
    [[nodiscard]] virtual MgErr FlattenDAZuForSaving(TDDataWriter* writer) const { return kNoErr; }
    [[nodiscard]] virtual MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const;
    [[nodiscard]] virtual MgErr FlattenDAZuPartsForSaving(TDDataWriter* writer) const;  // kFailureErr: not in that version
    [[nodiscard]] virtual MgErr ConstructDAZu(TDDataReader* reader) { return kNoErr; }

    virtual const JQContext* GetContext() const { return nullptr; }
    virtual void SetContext(OrNull<const JQContext*> context) { ClearHash(); }
    virtual bool HoldsContext() const { return false; }
    virtual int32_t UnephemeralizeTD(Bool32 onlyAsk);
    virtual int32_t DefinedType(Bool32 fallback) const { return 1; }
    // Through the descriptors inside.
    virtual TDTraverseValue TraverseTD(TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse) { return kTDTraverseOn; }
    virtual void Accept(ITDVisitor* visitor) = 0;

    virtual int32_t CompareForSorting(const TDOMIdImp* other) const { return 0; }  // of the same kind
    virtual uint32_t DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags flags) const;  // DAZuCmp with one of the same kind

#define TD_OMID_PREDICATE(name) virtual bool name() const { return false; }
    TD_OMID_PREDICATES(TD_OMID_PREDICATE)
#undef TD_OMID_PREDICATE

protected:
    explicit TDOMIdImp(RefnumKind kind) : m_kind(kind) {}

private:
    uint32_t m_flags = 0;  // as of descriptors
    RefnumKind m_kind;
};

// Reads one from a saved descriptor; writable. Null, reported for an unknown kind, when it cannot be read.
TDOMIdImpPtr ConstructEltDAZu(TDDataReader* reader);

// Comparison: 0 when both are the same for the purpose of the flags, else differences of TDCompare.h. Null is of another kind.
enum DAZuCompareFlags : int32_t {
    kDAZuOfTypes = 0x1,         // of refnum types, not of classes by themselves
    kDAZuAllowRelated = 0x2,    // the other's class may be a child of the first
    kDAZuClassesOnly = 0x4,     // tags count only with kDAZuOfTypes
    kDAZuSkipTags = 0x10,
};
uint32_t DAZuCmp(const TDOMIdImp* a, OrNull<const TDOMIdImp*> b, DAZuCmpFlags flags);
uint32_t CompareOMIds(const TDOMIdImp* a, OrNull<const TDOMIdImp*> b, bool allowRelated, bool skipTags);

class TDWOMId;

// References, one word each. Every question may be asked of a null reference: it answers 0, false or null.
class TDROMId {
public:
    TDROMId() = default;
    explicit TDROMId(OrNull<const TDOMIdImp*> id) : m_id(const_cast<TDOMIdImp*>(id)) {}
    explicit TDROMId(const TDOMIdImpPtr& idOrNone) : m_id(idOrNone) {}  // as it is, without check-in
    // A copy of a writable reference is the checked-in equal of its OM id.
    TDROMId(const TDWOMId& id);
    TDROMId& operator=(const TDWOMId& id);

    bool IsValid() const { return m_id.IsValid(); }
    explicit operator bool() const { return IsValid(); }
    const TDOMIdImpPtr& GetDAZuImpPtr() const { return m_id; }
    RefnumKind GetKind() const { return m_id ? m_id->GetKind() : kRefGeneric; }
    const JQContext* GetContext() const { return m_id ? m_id->GetContext() : nullptr; }
    int32_t Accept(ITDVisitor* visitor) const;  // whether there was something to visit
    uint32_t Compare(const TDROMId& otherOrNone) const;
    uint32_t CompareWithoutTags(const TDROMId& otherOrNone) const;

#define TD_OMID_PREDICATE(name) bool name() const { return m_id && m_id->name(); }
    TD_OMID_PREDICATES(TD_OMID_PREDICATE)
#undef TD_OMID_PREDICATE

protected:
    TDOMIdImpPtr m_id;
};

// To change. Never holds a checked-in OM id, and belongs to the thread that builds it.
class TDWOMId : public TDROMId {
public:
    TDWOMId() = default;
    explicit TDWOMId(const TDOMIdImpPtr& idOrNone) : TDROMId(idOrNone && !idOrNone->IsCheckedIn() ? idOrNone : gNullDAZuImpPtr) {}

    TDROMId CheckIn() const { return m_id ? TDROMId(m_id->CheckIn()) : TDROMId(); }
    TDTraverseValue SetContext(OrNull<const JQContext*> context);  // also of the descriptors inside
};

inline TDROMId& TDROMId::operator=(const TDWOMId& id) { return *this = TDROMId(id); }

// The references of a kind, which hold only what passes its test; parents are as in TDKinds.h:
//
//   class TDRIOOMId : public TDROMIdOfKind<TDRIOBaseDAZu, &TDOMIdImp::IsIOOMId> { using TDROMIdOfKind::TDROMIdOfKind; };
template <class Parent, auto kIsKind> class TDROMIdOfKind : public Parent {
public:
    TDROMIdOfKind() = default;
    explicit TDROMIdOfKind(const TDOMIdImpPtr& idOrNone) : Parent(idOrNone && (*idOrNone.*kIsKind)() ? idOrNone : gNullDAZuImpPtr) {}
    explicit TDROMIdOfKind(const TDROMId& idOrNone) : TDROMIdOfKind(idOrNone.GetDAZuImpPtr()) {}
    explicit TDROMIdOfKind(const TDWOMId& idOrNone) : TDROMIdOfKind(idOrNone.CheckIn().GetDAZuImpPtr()) {}  // checked in
};

template <class Parent, auto kIsKind> class TDWOMIdOfKind : public Parent {
public:
    TDWOMIdOfKind() = default;
    explicit TDWOMIdOfKind(const TDOMIdImpPtr& idOrNone) : Parent(idOrNone && (*idOrNone.*kIsKind)() ? idOrNone : gNullDAZuImpPtr) {}
    explicit TDWOMIdOfKind(const TDWOMId& idOrNone) : TDWOMIdOfKind(idOrNone.GetDAZuImpPtr()) {}  // the same object
    explicit TDWOMIdOfKind(const TDROMId& idOrNone)                                         // a writable copy
        : TDWOMIdOfKind(idOrNone ? idOrNone.GetDAZuImpPtr()->CloneOrCheckOut() : gNullDAZuImpPtr)
    {
    }
};

// What a kind's Accept does: OMIdAcceptAs<TDRIOOMId, TDWIOOMId>(this, visitor).
template <class Reader, class Writer> void OMIdAcceptAs(TDOMIdImp* id, ITDVisitor* visitor)
{
    static_assert(std::is_base_of_v<TDROMId, Reader> && sizeof(Reader) == sizeof(TDROMId) && std::is_standard_layout_v<Reader>);
    static_assert(std::is_base_of_v<TDWOMId, Writer> && sizeof(Writer) == sizeof(TDWOMId) && std::is_standard_layout_v<Writer>);
    const TDOMIdImpPtr held(id);
    if (id->IsCheckedIn())
        return visitor->Visit(Reader(held));
    Writer writer(held);
    visitor->Visit(writer);
}

Dictionary<TDOMIdImp>& GDAZuDictionary();
