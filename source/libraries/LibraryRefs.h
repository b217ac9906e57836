// References between libraries and what belongs to them: from a library to the documents that its items stand for, and to
// its friends, who may use its community items; from units and nested libraries to the library that holds them. Those of
// a library are made anew whenever its items are read; the one of a unit is saved with the unit.
#pragma once
#include "linker/graph/LinkKinds.h"
#include "linker/saved/LinkRefKinds.h"
#include "units/graph/KQLinkObj.h"

class JQLibrary;
class LibraryDocItem;

// -- Of a library

class LibraryLinkRef : public LinkRef {
public:
    static constexpr QuadChar kType = MakeQuadChar("LBRF");

    bool InheritsFrom(KindCode type) const override { return type == kType || LinkRef::InheritsFrom(type); }
    LinkObj* GetRefee() const override { return m_refee; }
    LibraryDocItem* GetReferItem() const { return m_item; }  // null: it belongs to no item
    MgErr RefeeChanged() override { return kNoErr; }
    bool DoesBadRefeeCauseBadRefer() const override { return false; }
    bool IsDependencyForDownload() const override { return IsPackedRefer(); }

    // The library gets another name, and the reference follows, whether its refee is in memory or not.
    virtual MgErr LibraryNameChanging(const LinkIdentity& newLibrary) { return kNoErr; }
    // Once the library is complete: what has to be in memory with it. Errors belong to the refee.
    virtual MgErr PossiblyLoadRefeeIfReferComplete(LoadState* load) { return kNoErr; }

protected:
    LibraryLinkRef(const LinkIdentity& refee, LinkObj* library, OrNull<LibraryDocItem*> item) : LinkRef(refee, library), m_item(item) {}
    ~LibraryLinkRef() override;  // its item forgets it
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override { return kNoErr; }

    bool IsPackedRefer() const;  // a packed library, or one inside of it
    bool MayLoadNow() const;     // it waits, nobody has tried yet, and the library is complete
    bool MembersMayLeaveMemory() const;
    // Follows the library when there is no refee that would.
    MgErr FollowLibrary(const LinkIdentity& newLibrary);

private:
    LibraryDocItem* const m_item;
    LinkObj* m_refee = nullptr;
};

class LibToFileRef final : public LinkKind<LibraryLinkRef, kLibraryToFileRef> {
public:
    LibToFileRef(const LinkIdentity& refee, LinkObj* library, LibraryDocItem* item) : LinkKind(refee, library, item) {}
    QuadChar GetRefeeType() const override { return kFilePathLinkObjType; }
    bool PatchStatusBad() const override { return false; }
    int32_t LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const override;
};

// Shared variables have no link objects here.
class LibToVariableRef final : public LinkKind<LibraryLinkRef, MakeQuadChar("LBVR")> {
public:
    LibToVariableRef(const LinkIdentity& refee, LinkObj* library, LibraryDocItem* item) : LinkKind(refee, library, item) {}
    QuadChar GetRefeeType() const override { return kVariableLinkObjType; }
    bool PatchStatusBad() const override { return false; }
    int32_t LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const override { return kNoMatch; }
};

// To what bears the library's name before its own: one that gets another library's name has left.
class LibToMemberRef : public LibraryLinkRef {
public:
    int32_t UpdateNamePreflightRef(LoadState* load) override { return GetRefer()->FinishPartialLoad(load); }
    void UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action) override;
    MgErr LibraryNameChanging(const LinkIdentity& newLibrary) override { return FollowLibrary(newLibrary); }

protected:
    using LibraryLinkRef::LibraryLinkRef;
};

class LibToAbstractKQRef : public LinkKind<LibToMemberRef, kLibraryToKQRef> {
public:
    LibToAbstractKQRef(const LinkIdentity& refee, LinkObj* library, LibraryDocItem* item) : LinkKind(refee, library, item) {}
    QuadChar GetRefeeType() const override { return kAnyKQLinkObjType; }
    QuadChar GetReciprocatingLinkRefTypeForGoodBadState() const override { return kOwningLibraryRef; }
    bool DoesBadRefeeCauseBadRefer() const override;  // a unit that is in this library indeed
    int32_t LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const override;
    MgErr PossiblyLoadRefeeIfReferComplete(LoadState* load) override;

protected:
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override;
    virtual MgErr DoPostLoadRefeeInternal() { return kNoErr; }
};

class LibToKQRef final : public LinkKind<LibToAbstractKQRef, MakeQuadChar("LBKQ")> {
public:
    LibToKQRef(const LinkIdentity& refee, LinkObj* library, LibraryDocItem* item) : LinkKind(refee, library, item) {}
    bool PatchStatusBad() const override { return false; }
    bool DoesBadRefeeCauseBadRefer() const override { return false; }
    bool ConsentsToPurgeRefee() const override { return MembersMayLeaveMemory(); }
};

class LibToSubLibRef final : public LinkKind<LibToMemberRef, MakeQuadChar("LBSB")> {
public:
    LibToSubLibRef(const LinkIdentity& refee, LinkObj* library, LibraryDocItem* item) : LinkKind(refee, library, item) {}
    QuadChar GetRefeeType() const override { return kLibraryLinkObjType; }
    bool ConsentsToPurgeRefee() const override { return MembersMayLeaveMemory(); }
    int32_t LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const override;
    MgErr PossiblyLoadRefeeIfReferComplete(LoadState* load) override;

protected:
    MgErr LoadRefeeInternal(LoadState* load) override;
};

class LibToFriendRef : public LibraryLinkRef {
public:
    static constexpr QuadChar kType = MakeQuadChar("LFrR");

    bool InheritsFrom(KindCode type) const override { return type == kType || LibraryLinkRef::InheritsFrom(type); }
    bool PatchStatusBad() const override { return false; }
    bool ConsentsToPurgeRefee() const override { return true; }
    int32_t LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const override;

protected:
    LibToFriendRef(const LinkIdentity& friendIdentity, LinkObj* library) : LibraryLinkRef(friendIdentity, library, nullptr) {}
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
};

class LibToFriendLibRef final : public LinkKind<LibToFriendRef, MakeQuadChar("LFrL")> {
public:
    LibToFriendLibRef(const LinkIdentity& friendIdentity, LinkObj* library) : LinkKind(friendIdentity, library) {}
    QuadChar GetRefeeType() const override { return kLibraryLinkObjType; }
};

class LibToFriendKQRef final : public LinkKind<LibToFriendRef, MakeQuadChar("LFrV")> {
public:
    LibToFriendKQRef(const LinkIdentity& friendIdentity, LinkObj* library) : LinkKind(friendIdentity, library) {}
    QuadChar GetRefeeType() const override { return kAnyKQLinkObjType; }
};

// -- To the library that holds something

class ToContainerRef : public LinkRef {
public:
    QuadChar GetRefeeType() const override { return kLibraryLinkObjType; }
    LinkObj* GetRefee() const override { return m_refee; }
    bool IsDependencyForDownload() const override { return true; }
    int32_t LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const override;

protected:
    using LinkRef::LinkRef;
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    MgErr LoadLibrary(LoadState* load, LinkObj** library);

private:
    LinkObj* m_refee = nullptr;
};

class KQToLibRef final : public LinkKind<ToContainerRef, kOwningLibraryRef> {
public:
    KQToLibRef(const LinkIdentity& library, KQLinkObj* unit) : LinkKind(library, unit), m_unit(unit) {}
    QuadChar GetReciprocatingLinkRefTypeForGoodBadState() const override { return LibToAbstractKQRef::kType; }
    MgErr RefeeChanged() override;
    MgErr RefeeAccessScopeChanged() override;
    int32_t UpdateNamePreflightRef(LoadState* load) override { return GetRefer()->FinishPartialLoad(load); }
    void UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action) override;  // renames the unit, too

protected:
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override;

private:
    KQLinkObj* const m_unit;
};

class SubLibToLibRef final : public LinkKind<ToContainerRef, MakeQuadChar("SBLB")> {
public:
    SubLibToLibRef(const LinkIdentity& library, LinkObj* nested) : LinkKind(library, nested) {}
    MgErr RefeeChanged() override { return GetRefer()->TellRefersIChanged(); }
    MgErr RefeeAccessScopeChanged() override { return GetRefer()->TellRefersMyAccessScopeChanged(); }
    void UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action) override;

protected:
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override;
};

// The identity of what has that file name inside the library. Throws JQExcept.
QualifiedName NameInLibrary(const QualifiedName& library, const std::string& fileName);

std::span<const LinkRefKind> LibraryLinkRefKinds();
