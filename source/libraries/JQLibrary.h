// A library: a named container of program units, nested libraries, files and named entries, read from a project file.
// Members of a library can use each other freely; for other callers each item has an access scope. Class libraries,
// statecharts and packed libraries are derived from this class. Main thread.
#pragma once
#include "core/digests/Digest.h"
#include "libraries/LibraryFolder.h"
#include "linker/saved/SaveInfo.h"
#include "platform/OutsideApi.h"
#include "units/graph/DownLoadableLinkObj.h"

class LibraryDataItem;

// Whether a caller may use an item. kMayUse and kNotControlled allow it.
enum AccessResult : int32_t {
    kMayUse = 0,
    kDeniedPrivate = 1,
    kDeniedProtected = 2,
    kDeniedNoFriend = 3,
    kDeniedWrongFriendGUID = 4,
    kNotControlled = 5,  // the item is in no library, or its library isn't loaded yet
    kUnknownScope = 6,
    kUnknownItem = 7,    // the library doesn't list it
    kAccessError = 8,
};
constexpr bool IsAllowed(AccessResult result) { return result == kMayUse || result == kNotControlled; }

class JQLibrary : public DownLoadableLinkObj {
public:
    static constexpr QuadChar kType = kLibraryLinkObjType;

    // The access scope that an item has in its library, or why that isn't known.
    enum ItemPosition : int32_t { kPublicItem = 0, kProtectedItem = 1, kPrivateItem = 2, kCommunityItem = 3, kItemNotFound = 5, kItemScopeUnknown = 6 };

    // `fileVersion` is that of the project file. With byItself, the library isn't linked to the library that contains
    // it.
    JQLibrary(const LinkIdentity& identity, uint32_t fileVersion, bool listed, bool byItself);
    static uint32_t MadeUntilNow();  // number of libraries made so far; while it doesn't change, a list of all libraries remains complete

    // -- Reading. Load reads everything from the root item of the library's file. With `reload` it reads into an
    // existing library, and items that are listed again remain the same objects. With `rec` only links are read, and
    // nothing is made.
    [[nodiscard]] virtual MgErr Load(IjqProjectDataItem* root, bool reload, LoadState* load, OrNull<ReadLibLinkInfoRec*> rec);
    virtual MgErr LoadAttribute(const std::string& name, const JqVariant& value, OrNull<ReadLibLinkInfoRec*> rec);
    virtual MgErr MutateAttributes(uint32_t version, OrNull<ReadLibLinkInfoRec*> rec) { return kNoErr; }
    virtual MgErr Initialize(LoadState* load) { return kNoErr; }
    virtual QuadChar PersistentGUIDToLibItemType(const _GUID& guid) const;
    // Returns false for an item that must be skipped.
    virtual bool ValidateItemIdent(const LinkIdentity& identity, QuadChar type, MgErr* err) const { return true; }
    // Returns the identity that an item from the file gets in this library.
    virtual LinkIdentity AdaptItemIdentity(const LinkIdentity& identity, QuadChar type) { return identity; }
    // Make kinds of items that only some libraries have. Return null after an error, with the reason in *err.
    virtual std::unique_ptr<LibraryDocItem> NewSpecialDocItem(QuadChar type, const _GUID& guid, MgErr* err);
    virtual std::unique_ptr<LibraryFolder> NewPropertyDefFolder(const std::string& name, const _GUID& guid, MgErr* err);
    void AddPendingDataItem(LibraryDataItem* item) { m_pendingDataItems.push_back(item); }
    void ForgetPendingDataItem(const LibraryDataItem* item) { std::erase(m_pendingDataItems, item); }
    // Returns kItselfAsFriendErr if the friend is this library, and kForeignFriendErr if it belongs to another context.
    [[nodiscard]] MgErr AddFriend(const LinkIdentity& identity, bool isLibrary);

    // -- Facts about the library
    LibraryFolder& Contents() { return m_contents; }
    uint32_t FileVersion() const { return m_fileVersion; }
    const LibVersion& Version() const { return m_facts.version; }
    const std::string& LocalName() const { return m_localName; }
    virtual void SetLocalName(const std::string& nameOrDefault);  // empty: the name of the library's file
    bool HasDefaultLocalName() const { return m_localName.empty() || m_localName == Identity().FileName(); }
    const std::string& Description() const { return m_facts.description; }
    bool IsLocked() const { return m_facts.locked; }
    const MD5Digest& Password() const { return m_facts.password; }
    bool HasDefaultPassword() const { return Password() == kDefaultPassword; }
    MD5Digest& FileDigest() { return m_fileDigest; }
    LibraryItem* FindKQItem(const LinkIdentity& unit);      // null if the unit isn't a member
    LibraryItem* FindSubLibItem(const LinkIdentity& library);

    // -- Access to items. A null caller stands for code outside of all libraries.
    virtual AccessResult CheckAccessScope(LibraryItem::Scope scope, OrNull<const LinkObj*> caller) const;
    virtual bool NeedsFriendedToReachCommunityScope(const LinkObj& caller) const;
    virtual ItemPosition GetScopeOfAccessControlledItem(const LinkObj& item);
    AccessResult CheckPositionAccess(ItemPosition position, OrNull<const LinkObj*> caller) const;
    static AccessResult CheckForAccessControllingLibraryRestrictions(OrNull<const LinkObj*> caller, OrNull<LinkObj*> callee);

    // -- Good and bad. When a member becomes bad, the units and libraries in this library are notified, unless that is
    // suppressed.
    virtual bool ShouldPassThisSubObjToOwnedKQs(const LinkObj* object) const { return true; }
    virtual bool ShouldBreakKQsIfLibraryHasErrors() const { return true; }
    void SetSuppressBadLinkObjMessagingToOwnedObjs(bool suppress) { m_suppressCount += suppress ? 1 : -1; }
    bool GetSuppressBadLinkObjMessagingToOwnedObjs() const { return m_suppressCount != 0; }
    int32_t SetSelfErrorsCORE(OrNull<LinkObjSet*> ownErrorObjs, OrNull<bool*> secondary) const override;
    MgErr TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state) override;

    bool InheritsFrom(KindCode type) const override { return type == kType || DownLoadableLinkObj::InheritsFrom(type); }
    QuadChar GetType() const override { return kType; }
    LinkObj::ContainingLibraryResult CheckContainingLibrary(LinkObj::ContainingLibraryType type, OrNull<JQLibrary**> library,
                                                            OrNull<const LinkIdentity**> identity) override;
    int32_t AllLinkRefsUnflattened() override { return HasFlags(kObjIncomplete) ? 2 : 1; }
    MgErr CompleteCreationHead(OrNull<LoadState*> load) override;
    int32_t FinishPartialLoad(LoadState* load) override;
    MgErr UpdateNameSelf(const LinkIdentity& newIdentity, ReferAction action) override;
    void PasswordCacheHasChanged() override { m_passwordCacheIsValid = false; }
    MgErr RemoveRecurse() override;
    MgErr RemoveNoRecurse() override;

protected:
    ~JQLibrary() override;
    // Notifies the objects that refer to this library by references of that kind.
    MgErr TellOwned(KindCode refKind, LinkObj* subObj, LinkObjBadEnum state);
    void SetVersion(const LibVersion& version) { m_facts.version = version; }

private:
    // What the library's file says. Reset when the file is read again.
    struct Facts {
        LibVersion version;
        std::string description, helpTag;
        PathRef helpPath;
        bool locked = false;
        MD5Digest password = kDefaultPassword;
        _GUID friendGUID{}, encryptedFriendGUID{};
        SHA256Digest friendGUIDSignature;
    };
    struct Attribute;
    static const Attribute kAttributes[];
    friend class LibraryReader;

    void LinkToContainer();
    LinkRef* ContainerRef() const { return m_container.Get(); }
    MgErr LoadAll(IjqProjectDataItem* root, bool reload, LoadState* load, OrNull<ReadLibLinkInfoRec*> rec);
    MgErr ReadLock(const std::string& textOrNone);
    MgErr ReadContainerPath(const std::string& textOrNone);
    MgErr ReadHelpPath(const std::string& text);
    MgErr LoadMembers(LoadState* load, KindCode refKind);
    AccessResult CheckContainingLibraryAccess(OrNull<const LinkObj*> caller) const;
    bool IsInside(const LinkObj& caller) const;
    AccessResult CheckCommunityAccess(OrNull<const LinkObj*> caller) const;
    bool IsFriend(const LinkIdentity& identity) const;
    bool FriendshipGuidMatches(const _GUID& guid) const;

    const uint32_t m_fileVersion;
    std::vector<LibraryDataItem*> m_pendingDataItems;  // they get their link objects when the library is complete
    // The reference to the containing library. Kept here because a library may have thousands of other references.
    LinkRefWatcher m_container{nullptr};
    LibraryFolder m_contents;
    Facts m_facts;
    std::string m_localName;
    MD5Digest m_fileDigest;
    int32_t m_suppressCount = 0;
    bool m_passwordCacheIsValid = false;
};

// Keeps a library in memory until the end of the scope. A unit that is removed from its library may have been the last
// object that needed the library.
class LibraryHold {
public:
    explicit LibraryHold(JQLibrary* library) : m_library(library) { library->AdjustPurgeability(false); }
    ~LibraryHold() { m_library->AdjustPurgeability(true); }
    LibraryHold(const LibraryHold&) = delete;
    LibraryHold& operator=(const LibraryHold&) = delete;

private:
    JQLibrary* const m_library;
};

// Reads a version such as "2.1.3.4". Missing numbers are 0.
LibVersion ReadLibVersion(const std::string& text);

bool IsLibraryFileType(QuadChar fileType);
CPP_API bool IsAnyLibraryTypeFile(OrNull<const PathRef*> path);
