// A typed edge of the link graph. It leads from a link object, the refer, to an object that the refer needs, the
// refee. A reference identifies its refee by name; once bound, it also has a pointer to it. The refer owns the
// reference. The link table lists it under the refee's identity, whether it is bound or waiting. Only the linker's
// thread uses references.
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
    enum Match : int32_t { kNoMatch = 0, kFullMatch = 1, kWeakMatch = 2 };  // a weak match counts only if there is no full match

    LinkRef(const LinkRef&) = delete;
    LinkRef& operator=(const LinkRef&) = delete;

    // -- Kind and name
    virtual bool InheritsFrom(KindCode type) const { return type == kLinkBaseType; }
    virtual bool Is(KindCode type) const { return GetType() == type; }
    virtual QuadChar GetType() const = 0;
    virtual QuadChar GetRefeeType() const = 0;  // the kind of link object that it can be bound to
    virtual const QualifiedName& Name() const;  // name of the bound refee, otherwise of the identity
    virtual const std::string& SimpleName() const { return m_identity.SimpleName(); }
    virtual ConstPath GetPath() const;
    virtual const LinkIdentity& Identity() const { return m_identity; }
    virtual LinkIdentity GetRealLinkObjIdentity() const { return m_identity; }

    // -- Refer and refee. The derived classes store the refee.
    LinkObj* GetRefer() const { return m_refer; }
    virtual LinkObj* GetRefee() const = 0;  // null: not bound yet

    LinkRefFlag Flags() const { return m_flags; }
    bool HasFlags(LinkRefFlag anyOf) const { return m_flags & anyOf; }
    void SetFlags(LinkRefFlag flags) { m_flags |= flags; }
    void ClearFlags(LinkRefFlag flags) { m_flags &= ~flags; }
    static void ClearFlagsOnAllRefs(LinkRefFlag flags);
    bool IsBeingRemoved() const { return HasFlags(kRefBeingRemoved); }
    virtual int32_t CheckLinkErrs(OrNull<LinkObj*> refee);  // null: checks the bound refee
    virtual bool PatchStatusBad() const { return HasFlags(kRefLoadTried) && !GetRefee(); }
    // Error of the last attempt to load the refee. Also kCorruptErr if another reference had already tried to load
    // it.
    MgErr WhyNotLoaded() const { return m_loadErr; }

    // -- Creation: call the constructor, then CompleteCreation once. It returns kMemErr for a null reference.
    static MgErr CompleteCreation(LinkRef* ref, OrNull<LoadState*> load, bool loadRefee);
    virtual MgErr CompleteCreationHead(OrNull<LoadState*> load, Bool32 loadRefee);
    virtual MgErr CompleteCreationTail(OrNull<LoadState*> load, Bool32 loadRefee);

    // -- Finding, loading and binding the refee
    virtual void Resolve(OrNull<LoadState*> load);  // binds only to an object that is already in memory
    virtual MgErr LoadRefee(LoadState* load);    // loads only once; "not found" and "cancelled" count as success
    virtual bool ShouldLoadWithKQ() const { return true; }
    // Returns a Match. Overrides check the object's kind first, then call this function.
    virtual int32_t LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const;
    MgErr ChangeRefee(OrNull<LinkObj*> newRefee);  // null unbinds: the reference waits again
    // Replaces another reference of the same refer, and deletes it.
    virtual MgErr MergeRef(LinkRef* otherGivenAway);
    virtual MgErr RefeeChanged() = 0;            // overrides call the base class first, which returns 0
    virtual MgErr RefeeAccessScopeChanged() { return kNoErr; }

    // -- Renaming
    virtual void UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action);
    void UpdateNameAndResolve(const LinkIdentity& newIdentity, LinkObj::ReferAction action);
    virtual int32_t UpdateNamePreflightRef(LoadState* load) { return 0; }  // not 0: something changed
    bool BothEndsInRenamePreflight() const;

    // -- Removal deletes the reference. RemoveRecurse also removes the refee if no other object needs it.
    virtual MgErr RemoveRecurse() { return RemoveCore(true); }
    virtual MgErr RemoveNoRecurse() { return RemoveCore(false); }
    virtual bool ConsentsToPurgeRefee() const { return false; }  // true: the reference doesn't keep its refee in memory
    virtual MgErr ContextBeingDestroyed(const JQContext* context) { return kNoErr; }

    // -- Good and bad state, see LinkObj.h
    virtual bool DoesBadRefeeCauseBadRefer() const { return true; }
    virtual bool DoesBadReferCauseBadRefee() const { return false; }
    virtual QuadChar GetReciprocatingLinkRefTypeForGoodBadState() const { return 0; }  // 0: there is none
    virtual MgErr AddRefeeSubObjsToNeedToRedoSet(bool fromReferSide, LinkObjSet* needToRedo) const;
    // Returns true if a library reference has handled the change, so the refer needn't be notified.
    virtual bool CheckForLibForKQChgGoodBad(Gexon* unit, LinkObjBadEnum state, LinkObj* subObj, MgErr* err) { return false; }
    virtual bool IsRefDisabled(OrNull<BasicObject*> refer) const { return false; }
    virtual bool IsDependencyForDownload() const { return false; }

    // Classes fill and empty this list: their types change when a reference is bound.
    static LinkRefList mgPropTypeTheseAfterPatch;

protected:
    LinkRef(const LinkIdentity& refeeIdentity, LinkObj* refer);
    virtual ~LinkRef();

    virtual LinkIdentity FileOf(const LinkIdentity& refee) const { return refee; }  // identity of the file to load for a refee of that name
    // Stores the refee, or null. Overrides call the base class first, then store the refee, and write it to the place
    // where the refer expects it. kCancelledErr counts as success.
    virtual MgErr PatchCore(OrNull<LinkObj*> newRefee);
    // Finds or loads the refee. The new object binds the references that wait for it.
    virtual MgErr LoadRefeeInternal(LoadState* load) = 0;
    MgErr LoadKQRefee(KindCode refeeType, LoadState* load);  // LoadRefeeInternal for references to units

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

// Returns the first reference with this kind and identity, ignoring the path. With exactType, references of derived
// kinds don't match.
LinkRef* FindLinkRefInList(LinkRefList& list, const LinkIdentity& identity, KindCode type, bool exactType);

using LinkRefIterator = LinkListIterator<LinkRef>;  // with only a kind as argument, it visits all references

class AllRefsIterator final : public LinkRefIterator {
public:
    explicit AllRefsIterator(LinkRefList& list) : LinkRefIterator(list, kLinkBaseType) {}
};
