// The node of a program unit in the link graph. References from other units end here, and the unit's own references
// begin here. The close operation removes a unit by removing its node. Unit and node point to each other and are
// deleted together.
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
    // Marks the unit as a clone that is disposed of together with this object.
    void SetDisposesClone() { m_disposesClone = true; }
    // Marks the unit's code as compiled for something that has changed since. The unit is bad until it is loaded again.
    void SetOutdated() { m_isOutdated = true; }
    bool IsOutdated() const { return m_isOutdated; }

    // Reads from the unit's file which libraries may use the unit although it isn't public. Returns the first error;
    // the entries read before it remain.
    [[nodiscard]] MgErr ReadFriendshipGuidTable(JQDataReader* reader);
    JQGuidType FindFriendshipGuid(const QualifiedName& library) const;  // the null GUID if the library isn't listed
    virtual LinkRef* GetOwningInstanceRef();  // the reference to its owner, if the unit is stored in another unit's file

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

// Makes the unit's link object and binds the references that wait for it. Type 0 stands for any kind of unit. Returns
// null after an error, with the reason in *err: kArgErr if there is an object of that identity already. A frozen object
// takes no part in computing which objects are good or bad.
KQLinkObj* CreateKQLinkObj(MgErr* err, OrNull<LoadState*> load, Gexon* unit, KindCode typeOrAny, const LinkIdentity& identity, bool frozen);

// Returns null if the object belongs neither to a unit nor to a unit's data space.
Gexon* GetKQFromLinkObj(OrNull<const LinkObj*> object);
