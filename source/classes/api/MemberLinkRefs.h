// References from a class library to its parent's library, to its members, and to the control that describes its
// private data.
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

    UDClassLibrary* GetClassLibrary() const;  // the library that has this reference
    virtual std::vector<InvokeUsage> GetUsageForLinkRef() const = 0;  // the APIs that the member needs
    virtual void RefreshAttributes() {}
    virtual MgErr NewlyAdded(CreateOrLoad how) = 0;  // called once the reference is complete
    MgErr RefeeChanged() override;
    MgErr RefeeAccessScopeChanged() override;

protected:
    using LinkKind::LinkKind;
};

// The reference to a member. While bound, the member is in the lists of its class, and implements the APIs of that
// class and of the classes that inherit it. When the member is unloaded, these APIs use the parent's implementation
// again.
class UDClassLibToMemberKQLinkRef final : public LinkKind<UDClassLibToKQLinkRef, kMemberRef>, public MemberInterface {
public:
    UDClassLibToMemberKQLinkRef(const LinkIdentity& unit, LinkObj* classLibrary, LibraryDocItem* item) : LinkKind(unit, classLibrary, item) {}
    MemberKQItem* GetMember() const;
    const MemberFacts& Facts() const override;

    std::vector<InvokeUsage> GetUsageForLinkRef() const override;
    // Updates the item's facts from the unit. If any has changed, the unit is marked.
    void RefreshAttributes() override;
    MgErr NewlyAdded(CreateOrLoad how) override;
    bool PatchStatusBad() const override { return !m_isStubbedOut && LinkRef::PatchStatusBad(); }
    bool DoesBadRefeeCauseBadRefer() const override { return false; }  // the library checks its members itself
    void UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action) override;
    MgErr RemoveRecurse() override { return Remove(true); }
    MgErr RemoveNoRecurse() override { return Remove(false); }

protected:
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override;

private:
    MgErr Remove(bool recurse);
    // Returns the APIs whose child classes must get the unit, too.
    std::vector<UDClassAPILinkObj*> ImplementAPIs(OrNull<Gexon*> unit);
    MgErr EnterClass(OrNull<Gexon*> unit);

    bool m_isStubbedOut = false;  // the member is of a kind that is never loaded
};

// The reference to the control. The control is stored in the library's own file.
class UDClassLibToPrivDataCtlLinkRef final : public LinkKind<UDClassLibToKQLinkRef, kPrivateDataRef> {
public:
    UDClassLibToPrivDataCtlLinkRef(const LinkIdentity& control, LinkObj* classLibrary,
                                   LibraryDocItem* item) : LinkKind(control, classLibrary, item) {}

    std::vector<InvokeUsage> GetUsageForLinkRef() const override { return {kAPIPrivateData}; }
    MgErr NewlyAdded(CreateOrLoad how) override;
    bool IsDependencyForDownload() const override { return true; }
    int32_t LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const override;
    MgErr PossiblyLoadRefeeIfReferComplete(LoadState* load) override { return kNoErr; }  // the library loads it before anything else

protected:
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override;
};

// The reference to the parent class's library.
class UDClassLibInheritsLinkRef final : public LinkKind<LibraryLinkRef, MakeQuadChar("HEIR")> {
public:
    UDClassLibInheritsLinkRef(const LinkIdentity& parent, UDClassLibrary* library);
    UDClassLibrary* GetClassLibrary() const;   // the child's library, which has this reference
    UDClassLibrary* GetParentLibrary() const;  // null if it isn't in memory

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
