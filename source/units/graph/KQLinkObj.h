// The node of a program unit in the link graph: references from other units end here, its own begin here, and the close
// operation removes the unit by removing this. The unit knows its object, and neither outlives the other.
#pragma once
#include "components/Forward.h"
#include "core/JQGuid.h"
#include "units/graph/DownLoadableLinkObj.h"
#include <map>

class JQDataReader;

class KQLinkObj final : public DownLoadableLinkObj {
public:
    KQLinkObj(KindCode unitTypeOrAny, Gexon* unit, const LinkIdentity& identity);

    Gexon* GetKQ() const { return m_unit; }
    // The unit is a clone that ends with this object.
    void SetDisposesClone() { m_disposesClone = true; }
    // The unit's code was made for something that is another one now: it is bad until it is loaded anew.
    void SetOutdated() { m_isOutdated = true; }
    bool IsOutdated() const { return m_isOutdated; }

    // Which libraries may use the unit although it is not public; from its file. The first error, with what came before it.
    [[nodiscard]] MgErr ReadFriendshipGuidTable(JQDataReader* reader);
    JQGuidType FindFriendshipGuid(const QualifiedName& library) const;  // the null number: not that one
    virtual LinkRef* GetOwningInstanceRef();                            // from a unit inside another's file to that other

    bool InheritsFrom(KindCode type) const override { return type == kAnyKQLinkObjType || type == m_type || DownLoadableLinkObj::InheritsFrom(type); }
    bool Is(KindCode type) const override { return type == kAnyKQLinkObjType || type == m_type; }
    QuadChar GetType() const override { return m_type; }
    bool IsMyIdentity(const LinkIdentity& identity, Bool32 anyContext) const override;
    LinkObj::ContainingLibraryResult CheckContainingLibrary(LinkObj::ContainingLibraryType type, OrNull<JQLibrary**> library,
                                                            OrNull<const LinkIdentity**> identity) override;
    bool HasWarningsCore() override;
    int32_t AllLinkRefsUnflattened() override;
    int32_t FinishPartialLoad(LoadState* load) override;
    void MarkRenameFollowers() override;

    bool Purge(Bool32 direct, int32_t unused) override;
    MgErr RemoveRecurse() override { return RemoveUnit(true); }
    MgErr RemoveNoRecurse() override { return RemoveUnit(false); }
    uint32_t QueuePriority() override;
    bool CanBeRemovedAlone() override;
    bool ShouldDodgeRemoval() override;
    int32_t BroadcastNeedsRemoveMark(OrNull<std::set<JQContext*>*> contexts, LinkObjFlags markOrNone) override;
    int32_t BroadcastNeedsRemoveTestClear() override;
    int32_t BroadcastNeedsRemoveClear() override;
    MgErr EnqueueRefees(LinkObjQueue* queue) override;
    MgErr ClosePrincipalWindow_FOR_CLOSE_OP(bool unused) override;

    bool ShouldMarkForDownload() override;
    uint32_t MarkApp_(LinkObjFlags mark, LinkObjFlags visited) override;
    uint32_t MarkAppRefers_(LinkObjFlags mark, LinkObjFlags visited) override;

    int32_t SetSelfErrorsCORE(OrNull<LinkObjSet*> ownErrorObjs, OrNull<bool*> secondary) const override;
    MgErr ReactInternallyToPossibleSelfStateChange(LinkObjBadEnum before) override;
    MgErr ReactInternallyToPossibleSubObjStateChange(OrNull<LinkObj*> subObj, LinkObjBadEnum before, LinkObjBadEnum now) override;
    MgErr TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state) override;

private:
    struct NameLess {
        bool operator()(const QualifiedName& a, const QualifiedName& b) const { return a.Compare(b) < 0; }
    };
    ~KQLinkObj() override;
    MgErr RemoveUnit(bool recurse);
    MgErr RemoveClone();
    MgErr RemoveObject(bool recurse) { return recurse ? LinkObj::RemoveRecurse() : LinkObj::RemoveNoRecurse(); }
    template <class Tell> void TellImplied(Tell tellObject);
    void AskAgain();
    void MakeRunnableAgain();

    QuadChar m_type;
    Gexon* m_unit;
    bool m_disposesClone = false;
    bool m_isOutdated = false;
    std::map<QualifiedName, JQGuidType, NameLess> m_friends;
};

// Gives the unit its object and binds those who wait for it. Type 0 looks for any unit of that identity. Null: *err says
// why; kArgErr: there is one. Frozen objects take no part in good and bad.
KQLinkObj* CreateKQLinkObj(MgErr* err, OrNull<LoadState*> load, Gexon* unit, KindCode typeOrAny, const LinkIdentity& identity, bool frozen);

// Null: not the object of a unit or of its data space.
Gexon* GetKQFromLinkObj(OrNull<const LinkObj*> object);
