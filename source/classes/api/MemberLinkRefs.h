// From a class's library to its parent's library, to its members, and to the control whose type is its private data.
#pragma once
#include "classes/api/ClassAPINames.h"
#include "libraries/LibraryRefs.h"
#include "units/interfaces/MemberInterface.h"
#include <vector>

class MemberKQItem;
class UDClassAPILinkObj;
class UDClassLibrary;

class UDClassLibToKQLinkRef : public LinkKind<LibToAbstractKQRef, kAnyMemberRef> {
public:
    enum CreateOrLoad : int32_t { kCreated = 0, kLoaded = 1 };

    UDClassLibrary* GetClassLibrary() const;  // its refer
    virtual std::vector<InvokeUsage> GetUsageForLinkRef() const = 0;  // the APIs that it needs
    virtual void RefreshAttributes() {}
    virtual MgErr NewlyAdded(CreateOrLoad how) = 0;  // once it is complete
    MgErr RefeeChanged() override;
    MgErr RefeeAccessScopeChanged() override;

protected:
    using LinkKind::LinkKind;
};

// Binds a member to its class: it enters the class's lists, and implements the APIs of its class and of those that inherit
// it. When it goes, they fall back to what the parent has.
class UDClassLibToMemberKQLinkRef final : public LinkKind<UDClassLibToKQLinkRef, kMemberRef>, public MemberInterface {
public:
    UDClassLibToMemberKQLinkRef(const LinkIdentity& unit, LinkObj* classLibrary, LibraryDocItem* item) : LinkKind(unit, classLibrary, item) {}
    MemberKQItem* GetMember() const;
    const MemberFacts& Facts() const override;

    std::vector<InvokeUsage> GetUsageForLinkRef() const override;
    void RefreshAttributes() override;  // the item learns how its unit is now; one that changed marks the unit
    MgErr NewlyAdded(CreateOrLoad how) override;
    bool PatchStatusBad() const override { return !m_isStubbedOut && LinkRef::PatchStatusBad(); }
    bool DoesBadRefeeCauseBadRefer() const override { return false; }  // the library looks at its members itself
    void UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action) override;
    MgErr RemoveRecurse() override { return Remove(true); }
    MgErr RemoveNoRecurse() override { return Remove(false); }

protected:
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override;

private:
    MgErr Remove(bool recurse);
    std::vector<UDClassAPILinkObj*> ImplementAPIs(OrNull<Gexon*> unit);  // those to hand the unit down from
    MgErr EnterClass(OrNull<Gexon*> unit);

    bool m_isStubbedOut = false;  // the member is of a kind that is never loaded
};

// The control is stored in the library's own file.
class UDClassLibToPrivDataCtlLinkRef final : public LinkKind<UDClassLibToKQLinkRef, kPrivateDataRef> {
public:
    UDClassLibToPrivDataCtlLinkRef(const LinkIdentity& control, LinkObj* classLibrary,
                                   LibraryDocItem* item) : LinkKind(control, classLibrary, item) {}

    std::vector<InvokeUsage> GetUsageForLinkRef() const override { return {kAPIPrivateData}; }
    MgErr NewlyAdded(CreateOrLoad how) override;
    bool IsDependencyForDownload() const override { return true; }
    int32_t LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const override;
    MgErr PossiblyLoadRefeeIfReferComplete(LoadState* load) override { return kNoErr; }  // the library loads it before all else

protected:
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override;
};

// To the parent class's library.
class UDClassLibInheritsLinkRef final : public LinkKind<LibraryLinkRef, MakeQuadChar("HEIR")> {
public:
    UDClassLibInheritsLinkRef(const LinkIdentity& parent, UDClassLibrary* library);
    UDClassLibrary* GetClassLibrary() const;   // the child's, its refer
    UDClassLibrary* GetParentLibrary() const;  // null: it isn't in memory

    QuadChar GetRefeeType() const override { return kClassLinkObjType; }
    bool IsDependencyForDownload() const override { return true; }
    bool DoesBadRefeeCauseBadRefer() const override { return true; }
    bool DoesBadReferCauseBadRefee() const override { return true; }
    int32_t UpdateNamePreflightRef(LoadState* load) override { return GetRefer()->FinishPartialLoad(load); }
    int32_t LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const override;
    MgErr RefeeChanged() override;
    MgErr RefeeAccessScopeChanged() override;
    MgErr PossiblyLoadRefeeIfReferComplete(LoadState* load) override;

protected:
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override;
};
