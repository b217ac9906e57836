// The link object of a class's API. A unit that calls a method by dispatch refers to the API and not to the member,
// because each child class may have another member for it. The APIs of one entry point form a tree: the API of a parent
// class refers to those of its child classes. Each API knows the unit that implements it in its class, whether
// inherited or not.
//
// An API is an alias of its class library. It is removed together with the library, or when the class loses the entry
// point. Main thread.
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

    UDClassAPILinkObj(const LinkIdentity& identity, UDClassLibrary* library);  // adds itself to the library's APIs

    UDClassLibrary* GetClassLibrary() const { return m_library; }
    InvokeUsage Usage() const { return UsageOfAPI(Identity()); }
    std::string MemberName() const { return APIIdentToMemberName(Identity()); }

    Gexon* GetKQ() const { return m_unit; }  // null if the unit isn't in memory
    void SetKQ(OrNull<Gexon*> unit);  // calls are dispatched to this unit from then on
    // Like SetKQ, but does nothing if the API's class has a member of its own. Returns the present unit.
    Gexon* TrySetKQ(OrNull<Gexon*> unit);
    UDClassLibToMemberKQLinkRef* GetMemberRef() const;  // null if the class inherits the member

    bool NeedsRefresh() const { return m_needsRefresh; }  // the class found another implementation
    void SetNeedsRefresh() { m_needsRefresh = true; }
    int32_t DispatchIndex() const { return m_dispatchIndex; }  // -1: not requested yet
    void SetDispatchIndex(DispatchPlace indexOrNone) { m_dispatchIndex = indexOrNone; }

    // -- The tree
    UDClassAPILinkObj* GetParentAPI() const;  // null if this class introduces the entry point
    std::vector<UDClassAPILinkObj*> ChildAPIs();
    // Returns whether the unit implements this API or one below it in the tree.
    bool IsOverriddenBy(OrNull<const LinkObj*> unit);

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
    // The reference from the parent's API; two for a moment while the API moves in the tree. A separate list, because
    // thousands of callers may refer to the API, too.
    GenericList<LinkRef*> m_fromParents;
};

UDClassAPILinkObj* GetEldestAPI(OrNull<UDClassAPILinkObj*> api);  // the API of the class that introduces the entry point
// Returns null if the object isn't in memory. Type 0 stands for an API.
LinkObj* FindAPILinkObj(const LinkIdentity& identity, KindCode typeOrDefault = 0);
UDClassLibrary* FindClassLibraryLinkObj(const LinkIdentity& identity);
// These return null, with kNotFoundErr, if the class isn't there or has no such entry point.
UDClassLibrary* LoadClassLibraryForAPI(const LinkIdentity& api, LoadState* load);
UDClassAPILinkObj* LoadAPILinkObj(OrNull<MgErr*> err, const LinkIdentity& api, LoadState* load);
// Returns the API, or makes one and finds the member that implements it, in its class or an ancestor. *err is only
// written if an API was made.
UDClassAPILinkObj* FindOrCreateAPILinkObj(MgErr* err, const LinkIdentity& api, UDClassLibrary* library, OrNull<LoadState*> load);
// Adds the API to the tree below its parent's API, and removes it from its old place there.
[[nodiscard]] MgErr LinkAPIToParentAPI(UDClassAPILinkObj* api, OrNull<LoadState*> load);
// Makes the APIs of one member in one class. Those with a usage for which isLinked returns true are added to the tree;
// none if isLinked is null.
[[nodiscard]] MgErr CreateAPIsInClass(UDClassLibrary* library, const UDClassLibToKQLinkRef* member, OrNull<bool (*)(InvokeUsage)> isLinked,
                                      OrNull<LoadState*> load);
// Makes the APIs of one member in a class and in all classes that inherit the member.
[[nodiscard]] MgErr CreateMemberAPIs(UDClassLibrary* library, UDClassLibToKQLinkRef* member, bool linkToParents);

// These find the callers of APIs above this one whose calls may be dispatched to it. Each caller is listed once, in the
// order found.
std::vector<LinkObj*> CollectDynamicCallers(UDClassAPILinkObj* api);    // without callers that only call their parent's method
std::vector<LinkRef*> CollectDynamicCallerRefs(UDClassAPILinkObj* api);

// -- References of APIs. They are never saved, but found again whenever the class is loaded.

class APIToAPILinkRef : public LinkRefBetween<LinkRef, MakeQuadChar("AP2A"), UDClassAPILinkObj::kType, UDClassAPILinkObj, UDClassAPILinkObj> {
public:
    APIToAPILinkRef(const LinkIdentity& refee, UDClassAPILinkObj* refer) : LinkRefBetween(refee, refer) {}
    MgErr RefeeChanged() override { return kNoErr; }
    bool DoesBadRefeeCauseBadRefer() const override { return false; }

protected:
    MgErr LoadRefeeInternal(LoadState* load) override;
};

// The reference from a class's API to that of a child class.
class APIToChildAPILinkRef final : public LinkKind<APIToAPILinkRef, MakeQuadChar("AP2C")> {
public:
    APIToChildAPILinkRef(const LinkIdentity& refee, UDClassAPILinkObj* refer) : LinkKind(refee, refer) {}
    bool DoesBadRefeeCauseBadRefer() const override { return true; }
    bool ConsentsToPurgeRefee() const override { return true; }
    bool IsDependencyForDownload() const override { return true; }
};

// The reference to the member that implements the API, in the API's class or the nearest ancestor.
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
