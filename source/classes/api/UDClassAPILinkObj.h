// The link object of a class's API. Units that call a method by dispatch refer to it and not to the member, which may be
// another one in each child of the class. The APIs of one entry point form a tree: the parent class's refers to those of its
// children. Each knows the unit that implements it in its class, inherited or not.
//
// Its library is its real object: the API leaves memory with it, or when the class loses the entry point. Main thread.
#pragma once
#include "classes/api/ClassAPINames.h"
#include "classes/dispatch/DispatchTables.h"
#include "linker/graph/LinkKinds.h"
#include "linker/graph/RealLinkObj.h"
#include <vector>

class Gexon;
class UDClassLibToKQLinkRef;
class UDClassLibToMemberKQLinkRef;
class UDClassLibrary;

class UDClassAPILinkObj final : public AliasLinkObj {
public:
    static constexpr QuadChar kType = kClassAPILinkObjType;

    UDClassAPILinkObj(const LinkIdentity& identity, UDClassLibrary* library);  // enters the library's set

    UDClassLibrary* GetClassLibrary() const { return m_library; }
    InvokeUsage Usage() const { return UsageOfAPI(Identity()); }
    std::string MemberName() const { return APIIdentToMemberName(Identity()); }

    Gexon* GetKQ() const { return m_unit; }  // null: the unit isn't in memory
    void SetKQ(OrNull<Gexon*> unit);  // calls are dispatched to it then
    Gexon* TrySetKQ(OrNull<Gexon*> unit);    // unless its class has a member of its own. Gives the unit that it has then
    UDClassLibToMemberKQLinkRef* GetMemberRef() const;  // of its own class; null: the class inherits the member

    bool NeedsRefresh() const { return m_needsRefresh; }  // its class found another implementation
    void SetNeedsRefresh() { m_needsRefresh = true; }
    int32_t DispatchIndex() const { return m_dispatchIndex; }  // -1: nobody has asked for one
    void SetDispatchIndex(DispatchPlace indexOrNone) { m_dispatchIndex = indexOrNone; }

    // -- The tree
    UDClassAPILinkObj* GetParentAPI() const;  // null: its class introduces the entry point
    std::vector<UDClassAPILinkObj*> ChildAPIs();
    bool IsOverriddenBy(OrNull<const LinkObj*> unit);  // it implements this API, or one below it

    // -- LinkObj
    bool InheritsFrom(KindCode type) const override { return type == kType || AliasLinkObj::InheritsFrom(type); }
    QuadChar GetType() const override { return kType; }
    LinkObj* GetRealLinkObj() override;
    LinkObj* GetRealLinkObjForErrReport() override { return this; }
    LinkObj::ContainingLibraryResult CheckContainingLibrary(LinkObj::ContainingLibraryType type, OrNull<JQLibrary**> library,
                                                            OrNull<const LinkIdentity**> identity) override;
    bool Purge(Bool32 direct, int32_t unused) override;
    MgErr RemoveRecurse() override;
    bool HasConsentToPurge() override;
    uint32_t MarkAppRefers_(LinkObjFlags mark, LinkObjFlags visited) override;
    uint32_t MarkApp_(LinkObjFlags mark, LinkObjFlags visited) override;
    MgErr UpdateNameSelf(const LinkIdentity& newIdentity, ReferAction action) override;
    MgErr TellRefersIChanged() override;
    MgErr TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state) override;  // classes/library
    MgErr CompleteCreationTail(OrNull<LoadState*> load) override;
    void LinkRefdBy(LinkRef* ref) override;
    void UnlinkRefdBy(LinkRef* ref) override;

private:
    ~UDClassAPILinkObj() override;
    void RenameChildren(ReferAction action);
    MgErr RenameChild(UDClassAPILinkObj* child, ReferAction action);

    UDClassLibrary* const m_library;
    Gexon* m_unit = nullptr;
    bool m_needsRefresh = false;
    int32_t m_dispatchIndex = -1;
    GenericList<LinkRef*> m_fromParents;  // one, but for the moment in which it moves. All units that call it refer to it, too
};

UDClassAPILinkObj* GetEldestAPI(OrNull<UDClassAPILinkObj*> api);  // of the class that introduces the entry point
// Type 0 means APIs. Null: it isn't in memory.
LinkObj* FindAPILinkObj(const LinkIdentity& identity, KindCode typeOrDefault = 0);
UDClassLibrary* FindClassLibraryLinkObj(const LinkIdentity& identity);
// Null: kNotFoundErr, the class has no such entry point, or isn't there. The error may be null.
UDClassLibrary* LoadClassLibraryForAPI(const LinkIdentity& api, LoadState* load);
UDClassAPILinkObj* LoadAPILinkObj(OrNull<MgErr*> err, const LinkIdentity& api, LoadState* load);
// A new one looks for the member that implements it, in its class and above. *err is only written when something was made.
UDClassAPILinkObj* FindOrCreateAPILinkObj(MgErr* err, const LinkIdentity& api, UDClassLibrary* library, OrNull<LoadState*> load);  // *err stays, if it is there already
// Into the tree, and out of the place where it was.
[[nodiscard]] MgErr LinkAPIToParentAPI(UDClassAPILinkObj* api, OrNull<LoadState*> load);
// The APIs of one member in one class. Those of the usages that are named go into the tree; null: none.
[[nodiscard]] MgErr CreateAPIsInClass(UDClassLibrary* library, const UDClassLibToKQLinkRef* member, OrNull<bool (*)(InvokeUsage)> isLinked,
                                      OrNull<LoadState*> load);  // isLinked: which usages go into the tree
// ... and in all that inherit it.
[[nodiscard]] MgErr CreateMemberAPIs(UDClassLibrary* library, UDClassLibToKQLinkRef* member, bool linkToParents);

// Who calls an API above this one may be dispatched to it. Each once, in the order met.
std::vector<LinkObj*> CollectDynamicCallers(UDClassAPILinkObj* api);    // but for those that call their parent's method
std::vector<LinkRef*> CollectDynamicCallerRefs(UDClassAPILinkObj* api);

// -- What APIs refer to. None of this is ever saved: it is found again whenever the class is loaded.

class APIToAPILinkRef : public LinkRefBetween<LinkRef, MakeQuadChar("AP2A"), UDClassAPILinkObj::kType, UDClassAPILinkObj, UDClassAPILinkObj> {
public:
    APIToAPILinkRef(const LinkIdentity& refee, UDClassAPILinkObj* refer) : LinkRefBetween(refee, refer) {}
    MgErr RefeeChanged() override { return kNoErr; }
    bool DoesBadRefeeCauseBadRefer() const override { return false; }

protected:
    MgErr LoadRefeeInternal(LoadState* load) override;
};

// From the API of a class to that of a child.
class APIToChildAPILinkRef final : public LinkKind<APIToAPILinkRef, MakeQuadChar("AP2C")> {
public:
    APIToChildAPILinkRef(const LinkIdentity& refee, UDClassAPILinkObj* refer) : LinkKind(refee, refer) {}
    bool DoesBadRefeeCauseBadRefer() const override { return true; }
    bool ConsentsToPurgeRefee() const override { return true; }
    bool IsDependencyForDownload() const override { return true; }
};

// To the member that implements it, in its class or the nearest above.
class APIToNearestImplKQLinkRef final : public LinkRefBetween<LinkRef, MakeQuadChar("AP2I"), kAnyKQLinkObjType, LinkObj, UDClassAPILinkObj> {
public:
    APIToNearestImplKQLinkRef(const LinkIdentity& refee, UDClassAPILinkObj* refer) : LinkRefBetween(refee, refer) {}
    MgErr RefeeChanged() override { return kNoErr; }
    MgErr RefeeAccessScopeChanged() override;
    bool PatchStatusBad() const override { return false; }
    bool ConsentsToPurgeRefee() const override { return true; }

protected:
    MgErr LoadRefeeInternal(LoadState* load) override;
};
