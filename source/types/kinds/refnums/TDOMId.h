// OM ids: they identify the class of objects that a refnum type refers to. Each refnum descriptor has one, and both
// are of the same RefnumKind. For some kinds the OM id has further parts that distinguish the classes of the kind.
//
// Like descriptors, OM ids are writable while they are built, and shared and immutable once checked in.
#pragma once
#include "types/core/descriptors/Dictionary.h"
#include "types/core/descriptors/TDVisitor.h"
#include "types/kinds/refnums/RefnumKinds.h"

// Options for comparing OM ids: DAZuCompareFlags, added up.
using DAZuCmpFlags = int32_t;

// Tests for the kind of an OM id. Each OM id class overrides those that apply to it.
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
    // Returns the shared OM id that equals this one. Throws std::bad_alloc.
    TDOMIdImpPtr CheckIn() const;
    // Returns a writable copy, or null if none could be made.
    TDOMIdImpPtr CloneOrCheckOut() const;

    uint32_t GetHashValue() const override;  // cached only once checked in

    // Functions that kinds override. These first ones add the kind's own part to the result of the base class.
    uint32_t ComputeHashValue() const override { return m_kind * m_kind; }
    virtual bool IsSameAs(const TDOMIdImp& other) const { return m_kind == other.m_kind; }
    // Returns an empty, writable OM id of the same kind.
    virtual TDOMIdImpPtr NewInstance() const = 0;
    virtual void MemberCloneOrCheckOut(TDOMIdImp& instance) const { instance.m_flags = m_flags & ~kTDCheckedIn; }
    virtual void MemberCheckIn(TDOMIdImp& instance) const { instance.m_flags = m_flags | kTDCheckedIn; }

    // Saving, in this order: FlattenDAZuForSaving adds the descriptors inside to the writer's table of types,
    // GetFlatSizeForSaving stores the size in *size, and FlattenDAZuPartsForSaving writes the parts. ConstructDAZu
    // reads the parts; the kind has been read before.
    [[nodiscard]] virtual MgErr FlattenDAZuForSaving(TDDataWriter* writer) const { return kNoErr; }
    [[nodiscard]] virtual MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const;
    // Returns kFailureErr if the version to write doesn't support this OM id.
    [[nodiscard]] virtual MgErr FlattenDAZuPartsForSaving(TDDataWriter* writer) const;
    [[nodiscard]] virtual MgErr ConstructDAZu(TDDataReader* reader) { return kNoErr; }

    virtual const JQContext* GetContext() const { return nullptr; }
    virtual void SetContext(OrNull<const JQContext*> context) { ClearHash(); }
    virtual bool HoldsContext() const { return false; }
    virtual int32_t UnephemeralizeTD(Bool32 onlyAsk);
    virtual int32_t DefinedType(Bool32 fallback) const { return 1; }
    // Visits the descriptors inside.
    virtual TDTraverseValue TraverseTD(TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse) { return kTDTraverseOn; }
    virtual void Accept(ITDVisitor* visitor) = 0;

    virtual int32_t CompareForSorting(const TDOMIdImp* other) const { return 0; }  // `other` is of the same kind
    virtual uint32_t DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags flags) const;  // DAZuCmp for two OM ids of the same kind

#define TD_OMID_PREDICATE(name) virtual bool name() const { return false; }
    TD_OMID_PREDICATES(TD_OMID_PREDICATE)
#undef TD_OMID_PREDICATE

protected:
    explicit TDOMIdImp(RefnumKind kind) : m_kind(kind) {}

private:
    uint32_t m_flags = 0;  // as in descriptors
    RefnumKind m_kind;
};

// Reads an OM id from a saved descriptor and returns a writable one. Returns null if it can't be read; an unknown
// kind is also reported.
TDOMIdImpPtr ConstructEltDAZu(TDDataReader* reader);

// Comparison. DAZuCmp returns 0 if both OM ids are equal under the flags, otherwise differences from TDCompare.h. A
// null `b` counts as another kind.
enum DAZuCompareFlags : int32_t {
    kDAZuOfTypes = 0x1,         // compare them as parts of refnum types, not as classes on their own
    kDAZuAllowRelated = 0x2,    // the class of `b` may be a child of the class of `a`
    kDAZuClassesOnly = 0x4,     // ignore tags, unless kDAZuOfTypes is set
    kDAZuSkipTags = 0x10,
};
uint32_t DAZuCmp(const TDOMIdImp* a, OrNull<const TDOMIdImp*> b, DAZuCmpFlags flags);
uint32_t CompareOMIds(const TDOMIdImp* a, OrNull<const TDOMIdImp*> b, bool allowRelated, bool skipTags);

class TDWOMId;

// References to OM ids, one word each. Every function may be called on a null reference; it returns 0, false or null.
class TDROMId {
public:
    TDROMId() = default;
    explicit TDROMId(OrNull<const TDOMIdImp*> id) : m_id(const_cast<TDOMIdImp*>(id)) {}
    explicit TDROMId(const TDOMIdImpPtr& idOrNone) : m_id(idOrNone) {}  // doesn't check the OM id in
    // Copying a writable reference checks its OM id in: the copy refers to the shared one.
    TDROMId(const TDWOMId& id);
    TDROMId& operator=(const TDWOMId& id);

    bool IsValid() const { return m_id.IsValid(); }
    explicit operator bool() const { return IsValid(); }
    const TDOMIdImpPtr& GetDAZuImpPtr() const { return m_id; }
    RefnumKind GetKind() const { return m_id ? m_id->GetKind() : kRefGeneric; }
    const JQContext* GetContext() const { return m_id ? m_id->GetContext() : nullptr; }
    int32_t Accept(ITDVisitor* visitor) const;  // returns 0 if the reference is null
    uint32_t Compare(const TDROMId& otherOrNone) const;
    uint32_t CompareWithoutTags(const TDROMId& otherOrNone) const;

#define TD_OMID_PREDICATE(name) bool name() const { return m_id && m_id->name(); }
    TD_OMID_PREDICATES(TD_OMID_PREDICATE)
#undef TD_OMID_PREDICATE

protected:
    TDOMIdImpPtr m_id;
};

// Write access to an OM id under construction. A TDWOMId never holds a checked-in OM id and belongs to one thread.
class TDWOMId : public TDROMId {
public:
    TDWOMId() = default;
    explicit TDWOMId(const TDOMIdImpPtr& idOrNone) : TDROMId(idOrNone && !idOrNone->IsCheckedIn() ? idOrNone : gNullDAZuImpPtr) {}

    TDROMId CheckIn() const { return m_id ? TDROMId(m_id->CheckIn()) : TDROMId(); }
    // Also sets the context of the descriptors inside.
    TDTraverseValue SetContext(OrNull<const JQContext*> context);
};

inline TDROMId& TDROMId::operator=(const TDWOMId& id) { return *this = TDROMId(id); }

// Base classes for the references to one kind of OM id. Such a reference is null unless its OM id passes the test of
// the kind. The parents are those in TDKinds.h:
//
//   class TDRIOOMId : public TDROMIdOfKind<TDRIOBaseDAZu, &TDOMIdImp::IsIOOMId> { using TDROMIdOfKind::TDROMIdOfKind; };
template <class Parent, auto kIsKind> class TDROMIdOfKind : public Parent {
public:
    TDROMIdOfKind() = default;
    explicit TDROMIdOfKind(const TDOMIdImpPtr& idOrNone) : Parent(idOrNone && (*idOrNone.*kIsKind)() ? idOrNone : gNullDAZuImpPtr) {}
    explicit TDROMIdOfKind(const TDROMId& idOrNone) : TDROMIdOfKind(idOrNone.GetDAZuImpPtr()) {}
    explicit TDROMIdOfKind(const TDWOMId& idOrNone) : TDROMIdOfKind(idOrNone.CheckIn().GetDAZuImpPtr()) {}  // checks the OM id in
};

template <class Parent, auto kIsKind> class TDWOMIdOfKind : public Parent {
public:
    TDWOMIdOfKind() = default;
    explicit TDWOMIdOfKind(const TDOMIdImpPtr& idOrNone) : Parent(idOrNone && (*idOrNone.*kIsKind)() ? idOrNone : gNullDAZuImpPtr) {}
    explicit TDWOMIdOfKind(const TDWOMId& idOrNone) : TDWOMIdOfKind(idOrNone.GetDAZuImpPtr()) {}  // refers to the same object
    explicit TDWOMIdOfKind(const TDROMId& idOrNone)                                         // makes a writable copy
        : TDWOMIdOfKind(idOrNone ? idOrNone.GetDAZuImpPtr()->CloneOrCheckOut() : gNullDAZuImpPtr)
    {
    }
};

// Implements Accept for a kind: OMIdAcceptAs<TDRIOOMId, TDWIOOMId>(this, visitor).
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
