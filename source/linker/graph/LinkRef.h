// One typed edge of the link graph: from a link object, the refer, to what it needs, the refee. A reference names its
// refee by identity, and once bound also knows the object. The refer owns it; the link table files it under the
// identity, bound or waiting. Only the linker's thread touches references.
#pragma once
#include "linker/graph/LinkObj.h"

class BasicObject;
class Gexon;

class LinkRefWatcher : public LinkWatcher<LinkRef> {
public:
    using LinkWatcher::LinkWatcher;
};

class LinkRef {
public:
    enum Match : int32_t { kNoMatch = 0, kFullMatch = 1, kWeakMatch = 2 };  // weak: when there is no full one

    LinkRef(const LinkRef&) = delete;
    LinkRef& operator=(const LinkRef&) = delete;

    // -- Kind and name
    virtual bool InheritsFrom(KindCode type) const { return type == kLinkBaseType; }
    virtual bool Is(KindCode type) const { return GetType() == type; }
    virtual QuadChar GetType() const = 0;
    virtual QuadChar GetRefeeType() const = 0;  // the kind of link object that it expects
    virtual const QualifiedName& Name() const;  // of the refee that is bound, else of the identity
    virtual const std::string& SimpleName() const { return m_identity.SimpleName(); }
    virtual ConstPath GetPath() const;
    virtual const LinkIdentity& Identity() const { return m_identity; }
    virtual LinkIdentity GetRealLinkObjIdentity() const { return m_identity; }

    // -- Both ends. The kinds keep the refee.
    LinkObj* GetRefer() const { return m_refer; }
    virtual LinkObj* GetRefee() const = 0;  // null: it waits

    LinkRefFlag Flags() const { return m_flags; }
    bool HasFlags(LinkRefFlag anyOf) const { return m_flags & anyOf; }
    void SetFlags(LinkRefFlag flags) { m_flags |= flags; }
    void ClearFlags(LinkRefFlag flags) { m_flags &= ~flags; }
    static void ClearFlagsOnAllRefs(LinkRefFlag flags);
    bool IsBeingRemoved() const { return HasFlags(kRefBeingRemoved); }
    virtual int32_t CheckLinkErrs(OrNull<LinkObj*> refee);  // null: the refee that is bound
    virtual bool PatchStatusBad() const { return HasFlags(kRefLoadTried) && !GetRefee(); }
    MgErr WhyNotLoaded() const { return m_loadErr; }  // the last try; kCorruptErr also when another reference had tried before

    // -- Creation: the constructor, then this, once. kMemErr for null.
    static MgErr CompleteCreation(LinkRef* ref, OrNull<LoadState*> load, bool loadRefee);
    virtual MgErr CompleteCreationHead(OrNull<LoadState*> load, Bool32 loadRefee);
    virtual MgErr CompleteCreationTail(OrNull<LoadState*> load, Bool32 loadRefee);

    // -- Finding, loading and binding the refee
    virtual void Resolve(OrNull<LoadState*> load);  // to an object that is in memory
    virtual MgErr LoadRefee(LoadState* load);    // once; "not found" and "cancelled" count as success
    virtual bool ShouldLoadWithKQ() const { return true; }
    // The kinds check the object's kind first, then ask this.
    virtual int32_t LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const;
    MgErr ChangeRefee(OrNull<LinkObj*> newRefee);  // null unbinds: the reference waits again
    // Takes the place of another reference of the same refer, and deletes that.
    virtual MgErr MergeRef(LinkRef* otherGivenAway);
    virtual MgErr RefeeChanged() = 0;            // overrides call the base first, which gives 0
    virtual MgErr RefeeAccessScopeChanged() { return kNoErr; }

    // -- Renaming
    virtual void UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action);
    void UpdateNameAndResolve(const LinkIdentity& newIdentity, LinkObj::ReferAction action);
    virtual int32_t UpdateNamePreflightRef(LoadState* load) { return 0; }  // not 0: something changed
    bool BothEndsInRenamePreflight() const;

    // -- Removal deletes the reference; with recursion also a refee that nobody needs any more.
    virtual MgErr RemoveRecurse() { return RemoveCore(true); }
    virtual MgErr RemoveNoRecurse() { return RemoveCore(false); }
    virtual bool ConsentsToPurgeRefee() const { return false; }  // true: it does not keep its refee alive
    virtual MgErr ContextBeingDestroyed(const JQContext* context) { return kNoErr; }

    // -- Good and bad
    virtual bool DoesBadRefeeCauseBadRefer() const { return true; }
    virtual bool DoesBadReferCauseBadRefee() const { return false; }
    virtual QuadChar GetReciprocatingLinkRefTypeForGoodBadState() const { return 0; }  // 0: there is none
    virtual MgErr AddRefeeSubObjsToNeedToRedoSet(bool fromReferSide, LinkObjSet* needToRedo) const;
    // True: a library reference has dealt with the news, and the refer needs none.
    virtual bool CheckForLibForKQChgGoodBad(Gexon* unit, LinkObjBadEnum state, LinkObj* subObj, MgErr* err) { return false; }
    virtual bool IsRefDisabled(OrNull<BasicObject*> refer) const { return false; }
    virtual bool IsDependencyForDownload() const { return false; }

    // Filled and emptied by classes, whose types change when a reference is bound.
    static LinkRefList mgPropTypeTheseAfterPatch;

protected:
    LinkRef(const LinkIdentity& refeeIdentity, LinkObj* refer);
    virtual ~LinkRef();

    virtual LinkIdentity FileOf(const LinkIdentity& refee) const { return refee; }  // what brings a refee of that name
    // Overrides call the base, then keep the refee, and write it to where their refer expects it. kCancelledErr counts
    // as success.
    virtual MgErr PatchCore(OrNull<LinkObj*> newRefee);
    // Finds the refee or has it loaded; the new object binds the references that wait for it.
    virtual MgErr LoadRefeeInternal(LoadState* load) = 0;
    MgErr LoadKQRefee(KindCode refeeType, LoadState* load);  // ... of references to units

    void AddToLinkTable();
    void RemoveFromLinkTable();

private:
    friend LinkWatcher<LinkRef>;
    void ResolveRelativeRefeePath(LinkObj* refer);
    void ChangeIdentity(const LinkIdentity& identity);
    MgErr RetestRefeeBadState(OrNull<LinkObj*> newRefee);
    MgErr Rebind(OrNull<LinkObj*> newRefee, OrNull<LinkObj*> realRefer);
    MgErr RemoveCore(bool recurse);

    LinkRefFlag m_flags = kRefIncomplete;
    bool m_inLinkTable = false;
    MgErr m_loadErr = kNoErr;
    LinkObj* const m_refer;
    LinkIdentity m_identity;
    LinkWatcher<LinkRef>* m_watchers = nullptr;
};

extern bool gDoNotDetectDuplicateRefs;

// The first of that kind and identity (the path doesn't count). Exact: kinds derived from it don't count either.
LinkRef* FindLinkRefInList(LinkRefList& list, const LinkIdentity& identity, KindCode type, bool exactType);

using LinkRefIterator = LinkListIterator<LinkRef>;  // LinkRefIteratorAll: made with a kind only

class AllRefsIterator final : public LinkRefIterator {
public:
    explicit AllRefsIterator(LinkRefList& list) : LinkRefIterator(list, kLinkBaseType) {}
};
