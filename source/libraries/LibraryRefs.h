// References between libraries and their members. A library refers to the documents that its items stand for, and to
// its friends, which may use its community items. Units and nested libraries refer to the library that contains them.
// The references of a library are made whenever its items are read. The reference of a unit is saved with the unit.
#pragma once
#include "linker/graph/LinkKinds.h"
#include "linker/saved/LinkRefKinds.h"
#include "units/graph/KQLinkObj.h"

class JQLibrary;
class LibraryDocItem;

// -- References of a library

class LibraryLinkRef : public LinkRef {
public:
    static constexpr QuadChar kType = MakeQuadChar("LBRF");

    bool InheritsFrom(KindCode type) const override { return type == kType || LinkRef::InheritsFrom(type); }
    LinkObj* GetRefee() const override { return m_refee; }
    LibraryDocItem* GetReferItem() const { return m_item; }  // null if the reference belongs to no item
    MgErr RefeeChanged() override { return kNoErr; }
    bool DoesBadRefeeCauseBadRefer() const override { return false; }
    bool IsDependencyForDownload() const override { return IsPackedRefer(); }

    // Called when the library is renamed. The reference follows, whether its refee is in memory or not.
    virtual MgErr LibraryNameChanging(const LinkIdentity& newLibrary) { return kNoErr; }
    // Called when the library is complete. Loads the refee if it must be in memory with the library. Errors are stored
    // in the refee.
    virtual MgErr PossiblyLoadRefeeIfReferComplete(LoadState* load) { return kNoErr; }

protected:
    LibraryLinkRef(const LinkIdentity& refee, LinkObj* library, OrNull<LibraryDocItem*> item) : LinkRef(refee, library), m_item(item) {}
    ~LibraryLinkRef() override;  // the item forgets the reference
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override { return kNoErr; }

    bool IsPackedRefer() const;  // whether the library is a packed one, or inside one
    // Returns whether the reference is unbound, wasn't tried yet, and the library is complete.
    bool MayLoadNow() const;
    bool MembersMayLeaveMemory() const;
    // Renames the reference after its library. Only needed if the refee isn't in memory and so can't do that itself.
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

// This engine has no link objects for shared variables.
class LibToVariableRef final : public LinkKind<LibraryLinkRef, MakeQuadChar("LBVR")> {
public:
    LibToVariableRef(const LinkIdentity& refee, LinkObj* library, LibraryDocItem* item) : LinkKind(refee, library, item) {}
    QuadChar GetRefeeType() const override { return kVariableLinkObjType; }
    bool PatchStatusBad() const override { return false; }
    int32_t LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const override { return kNoMatch; }
};

// A reference to an object whose name begins with the library's name. An object that is renamed into another library is
// unbound.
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
    bool DoesBadRefeeCauseBadRefer() const override;  // true if the unit refers back to this library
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

// -- References to the containing library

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
    void UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action) override;  // also renames the unit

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

// Returns the name of an object with that file name in the library. Throws JQExcept.
QualifiedName NameInLibrary(const QualifiedName& library, const std::string& fileName);

std::span<const LinkRefKind> LibraryLinkRefKinds();
