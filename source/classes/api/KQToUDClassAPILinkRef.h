// From a unit to an API of a class that it calls, or whose data it has references to. It remembers how the API was when the
// unit was compiled: a unit that no longer fits is marked.
#pragma once
#include "classes/api/UDClassAPILinkObj.h"
#include "linker/saved/LinkRefKinds.h"
#include "linker/saved/SaveInfo.h"
#include "units/graph/KQToKQBaseLinkRef.h"

struct UDClassAPILinkCache {
    enum LinkState : uint8_t { kLinkNeverWasSet = 0, kLinkIsInternal = 1, kLinkIsExternal = 2 };  // from a member of the class
    // Which of the unit's calls are to the parent's method.
    enum CallParentNodes : uint8_t { kNoCallParentNodes = 0, kSomeCallParentNodes = 1, kAllCallParentNodes = 2 };
    static constexpr LibVersion kNoVersion{0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF};

    void UnFlatten(JQDataReader* reader);

    LibVersion version = kNoVersion;
    LinkState linkState = kLinkNeverWasSet;
    bool mayAccess = true;
    uint8_t callParentNodes = kNoCallParentNodes;
    TDR functionType;  // null: never set
};

class UDClassKQAPISaveInfo final : public BasicLinkSaveInfo {
public:
    using BasicLinkSaveInfo::BasicLinkSaveInfo;
    [[nodiscard]] MgErr UnFlatten(JQDataReader* reader, const LinkIdentity& refer) override;

    UDClassAPILinkCache cache;
};

class KQToUDClassAPILinkRef : public LinkRefBetween<KQToXLinkRef, kMethodRef, UDClassAPILinkObj::kType, UDClassAPILinkObj, KQLinkObj> {
public:
    KQToUDClassAPILinkRef(const LinkIdentity& api, KQLinkObj* unit, const UDClassAPILinkCache& cache = {});

    Gexon* Caller() const { return m_refer->GetKQ(); }
    const UDClassAPILinkCache& Cache() const { return m_cache; }
    bool OnlyCallsParent() const { return m_cache.callParentNodes == UDClassAPILinkCache::kAllCallParentNodes; }
    void CheckAPICallRecursion();  // units that would wait for themselves are marked

    // Its code would pass the wrong values, or may not call there any more.
    bool PatchStatusBad() const override { return (m_refee && !Fits()) || LinkRefBetween::PatchStatusBad(); }
    bool ClosesIllegalCircle() const override;
    LinkIdentity GetRealLinkObjIdentity() const override { return APIIdentToUDClassIdent(Identity()); }
    bool IsDependencyForDownload() const override { return true; }
    void UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action) override;
    MgErr RemoveRecurse() override;  // with the children of the class that were only there for this unit
    MgErr RefeeChanged() override;
    MgErr RefeeAccessScopeChanged() override;

protected:
    ~KQToUDClassAPILinkRef() override;
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override;
    void MarkCaller();  // it has to be compiled again
    void ForbidData(bool isForbidden) { m_isForbidden = isForbidden; }  // to who isn't a member

private:
    // Each answers whether something changed that the unit was compiled for.
    bool RefreshAPIAccess();
    bool RefreshAPIDescription();
    bool RefreshAPICache();
    void Bind(bool cacheChanged);
    bool FitsTerminals() const;
    bool FitsData() const;
    bool Fits() const;
    void TellCaller();  // it is marked, or no longer
    LinkObj* CalledUnit() const;  // null: none, or a call that closes no circle

    UDClassAPILinkCache m_cache;  // follows the API
    const TDR m_compiledFor;      // null: nobody knows
    const LibVersion m_compiledForVersion;
    bool m_isForbidden = false;
};

// Some classes let only their own members make references to their data.
class DataValueRefKQToUDClassAPILinkRef final : public LinkKind<KQToUDClassAPILinkRef, MakeQuadChar("RVPI")> {
public:
    DataValueRefKQToUDClassAPILinkRef(const LinkIdentity& api, KQLinkObj* unit, const UDClassAPILinkCache& cache = {}) : LinkKind(api, unit, cache) {}

protected:
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
};

std::span<const LinkRefKind> ClassLinkRefKinds();  // the two
