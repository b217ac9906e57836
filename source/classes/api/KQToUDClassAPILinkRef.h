// The reference from a unit to the API of a class that it calls, or to whose data it has references. It stores how the
// API was when the unit was compiled. A unit that no longer fits is marked as bad.
#pragma once
#include "classes/api/UDClassAPILinkObj.h"
#include "linker/saved/LinkRefKinds.h"
#include "linker/saved/SaveInfo.h"
#include "units/graph/KQToKQBaseLinkRef.h"

struct UDClassAPILinkCache {
    enum LinkState : uint8_t { kLinkNeverWasSet = 0, kLinkIsInternal = 1, kLinkIsExternal = 2 };  // internal: from a member of the class
    // Whether some or all of the unit's calls go to the parent class's method.
    enum CallParentNodes : uint8_t { kNoCallParentNodes = 0, kSomeCallParentNodes = 1, kAllCallParentNodes = 2 };
    static constexpr LibVersion kNoVersion{0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF};

    void UnFlatten(JQDataReader* reader);

    LibVersion version = kNoVersion;
    LinkState linkState = kLinkNeverWasSet;
    bool mayAccess = true;
    uint8_t callParentNodes = kNoCallParentNodes;
    TDR functionType;  // null: not set yet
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
    void CheckAPICallRecursion();  // marks units that would wait for themselves

    // True if the unit's code would pass wrong values, or no longer has access to the API.
    bool PatchStatusBad() const override { return (m_refee && !Fits()) || LinkRefBetween::PatchStatusBad(); }
    bool ClosesIllegalCircle() const override;
    LinkIdentity GetRealLinkObjIdentity() const override { return APIIdentToUDClassIdent(Identity()); }
    bool IsDependencyForDownload() const override { return true; }
    void UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action) override;
    // Also purges child classes that were only loaded for this unit.
    MgErr RemoveRecurse() override;
    MgErr RefeeChanged() override;
    MgErr RefeeAccessScopeChanged() override;

protected:
    ~KQToUDClassAPILinkRef() override;
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override;
    void MarkCaller();  // it must be compiled again
    void ForbidData(bool isForbidden) { m_isForbidden = isForbidden; }  // denies access to data references unless the unit is a member

private:
    // These return whether anything changed that the unit was compiled for.
    bool RefreshAPIAccess();
    bool RefreshAPIDescription();
    bool RefreshAPICache();
    void Bind(bool cacheChanged);
    bool FitsTerminals() const;
    bool FitsData() const;
    bool Fits() const;
    void TellCaller();  // marks the caller, or clears its mark
    // Returns null if there is no such unit, or if the call can't close a cycle.
    LinkObj* CalledUnit() const;

    UDClassAPILinkCache m_cache;  // follows the API
    const TDR m_compiledFor;      // null: unknown
    const LibVersion m_compiledForVersion;
    bool m_isForbidden = false;
};

// A reference to an API by a unit that makes references to the class's data. Some classes allow these only to their own
// members.
class DataValueRefKQToUDClassAPILinkRef final : public LinkKind<KQToUDClassAPILinkRef, MakeQuadChar("RVPI")> {
public:
    DataValueRefKQToUDClassAPILinkRef(const LinkIdentity& api, KQLinkObj* unit, const UDClassAPILinkCache& cache = {}) : LinkKind(api, unit, cache) {}

protected:
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
};

// Loads the classes that the data of the class contain and that aren't there. They may have been unloaded while this one remained, or their
// files couldn't be read before.
void LoadClassesInData(UDClassLibrary* library, LoadState* load);

std::span<const LinkRefKind> ClassLinkRefKinds();  // for both kinds of reference to APIs
