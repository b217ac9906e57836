// The two families of link objects. A real link object is the object itself. An alias stands for a real object under
// another identity, as a unit's data space does for the unit. The real object knows its aliases, so that changes also
// reach them. Neither owns the other.
#pragma once
#include "linker/graph/LinkObj.h"

class RealLinkObj : public LinkObj {
public:
    static constexpr QuadChar kType = MakeQuadChar("RLLO");

    bool InheritsFrom(KindCode type) const override { return type == kType || LinkObj::InheritsFrom(type); }
    QuadChar GetType() const override { return kType; }
    LinkObj* GetRealLinkObj() override { return this; }
    virtual int32_t AliasChanged(AliasLinkObj* alias) { return 0; }
    virtual const std::set<AliasLinkObj*>& GetAliasLinkObjSet() const { return m_aliases; }

    // Add or remove an alias of this object. Report the error and return kArgErr for null or an alias of another
    // object. Removing an alias that isn't in the set does no harm.
    MgErr InsertAlias(AliasLinkObj* alias);
    MgErr RemoveAlias(AliasLinkObj* alias);
    void ClearAliasSet() { m_aliases.clear(); }

    bool CanBePurged_Recurse() override;
    int32_t BroadcastNeedsRemoveMark(OrNull<std::set<JQContext*>*> contexts, LinkObjFlags markOrNone) override;
    int32_t BroadcastNeedsRemoveTestClear() override;
    int32_t BroadcastNeedsRemoveClear() override;
    MgErr EnqueueRefees(LinkObjQueue* queue) override;
    uint32_t MarkAppRefers_(LinkObjFlags mark, LinkObjFlags visited) override;
    MgErr UpdateNameSelfHead(const LinkIdentity& newIdentity, ReferAction action) override;
    bool UpdateNamePreflight_MainLoop(LoadState* load) override;
    MgErr TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state) override;
    MgErr AllowAliasesToExtendNeedToRedoSet(WhichBadObjs which, LinkObjSet* needToRedo) override;

protected:
    RealLinkObj(const LinkIdentity& identity, bool listed) : LinkObj(identity, listed) {}

private:
    MgErr CheckAlias(AliasLinkObj* alias, const char* verb, const char* preposition);

    std::set<AliasLinkObj*> m_aliases;
};

// A real object that can't belong to a library.
class LooseLinkObj : public RealLinkObj {
public:
    LinkObj::ContainingLibraryResult CheckContainingLibrary(LinkObj::ContainingLibraryType type, OrNull<JQLibrary**> library,
                                                            OrNull<const LinkIdentity**> identity) override;

protected:
    explicit LooseLinkObj(const LinkIdentity& identity) : RealLinkObj(identity, 1) {}
};

// A real object that is saved to its own file.
class SavableLinkObj : public RealLinkObj {
public:
    static constexpr QuadChar kType = MakeQuadChar("SAVE");

    bool InheritsFrom(KindCode type) const override { return type == kType || RealLinkObj::InheritsFrom(type); }
    int32_t LeakProofAdd() override;
    int32_t LeakProofRemove() override;
    MgErr UpdateNameSelfHead(const LinkIdentity& newIdentity, ReferAction action) override;

protected:
    SavableLinkObj(const LinkIdentity& identity, bool listed) : RealLinkObj(identity, listed) {}

private:
    LinkIdentity m_preRenameIdentity = LinkIdentity::GetEmptyLinkIdentity();
    bool m_wasRenamed = false;
};

// GetRealLinkObj of each kind returns the real object.
class AliasLinkObj : public LinkObj {
public:
    static constexpr QuadChar kType = MakeQuadChar("ALLO");

    bool InheritsFrom(KindCode type) const override { return type == kType || LinkObj::InheritsFrom(type); }
    QuadChar GetType() const override { return kType; }
    LinkObj* GetRealLinkObjForErrReport() override { return GetRealLinkObj(); }
    virtual bool AliasRequiresUpdateNamePreflightParticipation() const { return true; }
    virtual MgErr RealLinkObjNameChanging(const LinkIdentity& newIdentity, ReferAction action) { return kNoErr; }

    bool IsMyIdentity(const LinkIdentity& identity, Bool32 anyContext) const override;
    LinkObj::ContainingLibraryResult CheckContainingLibrary(LinkObj::ContainingLibraryType type, OrNull<JQLibrary**> library,
                                                            OrNull<const LinkIdentity**> identity) override;
    int32_t AllLinkRefsUnflattened() override;
    bool Purge(Bool32 direct, int32_t unused) override;
    int32_t BroadcastNeedsRemoveMark(OrNull<std::set<JQContext*>*> contexts, LinkObjFlags markOrNone) override;
    int32_t BroadcastNeedsRemoveTestClear() override;
    int32_t BroadcastNeedsRemoveClear() override;
    uint32_t MarkApp_(LinkObjFlags mark, LinkObjFlags visited) override;
    MgErr TellRefersIChanged() override;

protected:
    explicit AliasLinkObj(const LinkIdentity& identity) : LinkObj(identity, 1) {}
};

// An alias of a unit's link object.
class KQAliasLinkObj : public AliasLinkObj {
public:
    bool AliasRequiresUpdateNamePreflightParticipation() const override { return false; }
    bool CanBeRemovedAlone() override;
    MgErr RemoveRecurse() override;

protected:
    explicit KQAliasLinkObj(const LinkIdentity& identity) : AliasLinkObj(identity) {}
};
