// A library: a named container of program units, nested libraries, files and named entries, read from a project file.
// Its members reach each other freely; for others each item has its scope. Class libraries, statecharts and packed
// libraries are kinds of it. Main thread.
#pragma once
#include "core/digests/Digest.h"
#include "libraries/LibraryFolder.h"
#include "linker/saved/SaveInfo.h"
#include "platform/OutsideApi.h"
#include "units/graph/DownLoadableLinkObj.h"

class LibraryDataItem;

// Whether somebody may use an item: kMayUse and kNotControlled let him.
enum AccessResult : int32_t {
    kMayUse = 0,
    kDeniedPrivate = 1,
    kDeniedProtected = 2,
    kDeniedNoFriend = 3,
    kDeniedWrongFriendGUID = 4,
    kNotControlled = 5,  // in no library, or in one that nobody knows yet
    kUnknownScope = 6,
    kUnknownItem = 7,    // the library doesn't list it
    kAccessError = 8,
};
constexpr bool IsAllowed(AccessResult result) { return result == kMayUse || result == kNotControlled; }

class JQLibrary : public DownLoadableLinkObj {
public:
    static constexpr QuadChar kType = kLibraryLinkObjType;

    // Where an item stands in its library.
    enum ItemPosition : int32_t { kPublicItem = 0, kProtectedItem = 1, kPrivateItem = 2, kCommunityItem = 3, kItemNotFound = 5, kItemScopeUnknown = 6 };

    // The file version is that of the project file. A library by itself does not look for the one that contains it.
    JQLibrary(const LinkIdentity& identity, uint32_t fileVersion, bool listed, bool byItself);
    static uint32_t MadeUntilNow();  // while this number stays, who has a list of all libraries lacks none

    // -- Reading. All of it, from the root item of its file; with reload, into a library that is there: what is listed
    // again stays the same object. With a record only the links are read, and nothing is made.
    [[nodiscard]] virtual MgErr Load(IjqProjectDataItem* root, bool reload, LoadState* load, OrNull<ReadLibLinkInfoRec*> rec);
    virtual MgErr LoadAttribute(const std::string& name, const JqVariant& value, OrNull<ReadLibLinkInfoRec*> rec);
    virtual MgErr MutateAttributes(uint32_t version, OrNull<ReadLibLinkInfoRec*> rec) { return kNoErr; }
    virtual MgErr Initialize(LoadState* load) { return kNoErr; }
    virtual QuadChar PersistentGUIDToLibItemType(const _GUID& guid) const;
    virtual bool ValidateItemIdent(const LinkIdentity& identity, DocItemKind type, MgErr* err) const { return true; }  // false: it is passed over
    virtual LinkIdentity AdaptItemIdentity(const LinkIdentity& identity, DocItemKind type) { return identity; }  // of an item in its file
    // For kinds of items that only some libraries have. Null: *err says why.
    virtual std::unique_ptr<LibraryDocItem> NewSpecialDocItem(DocItemKind type, const _GUID& guid, MgErr* err);
    virtual std::unique_ptr<LibraryFolder> NewPropertyDefFolder(const std::string& name, const _GUID& guid, MgErr* err);
    void AddPendingDataItem(LibraryDataItem* item) { m_pendingDataItems.push_back(item); }
    void ForgetPendingDataItem(const LibraryDataItem* item) { std::erase(m_pendingDataItems, item); }
    // kItselfAsFriendErr; kForeignFriendErr: it belongs to another context.
    [[nodiscard]] MgErr AddFriend(const LinkIdentity& identity, bool isLibrary);  // another one, of the same context

    // -- What it says of itself
    LibraryFolder& Contents() { return m_contents; }
    uint32_t FileVersion() const { return m_fileVersion; }
    const LibVersion& Version() const { return m_facts.version; }
    const std::string& LocalName() const { return m_localName; }
    virtual void SetLocalName(const std::string& nameOrDefault);  // empty: that of its file
    bool HasDefaultLocalName() const { return m_localName.empty() || m_localName == Identity().FileName(); }
    const std::string& Description() const { return m_facts.description; }
    bool IsLocked() const { return m_facts.locked; }
    const MD5Digest& Password() const { return m_facts.password; }
    bool HasDefaultPassword() const { return Password() == kDefaultPassword; }
    MD5Digest& FileDigest() { return m_fileDigest; }
    LibraryItem* FindKQItem(const LinkIdentity& unit);      // null: it is no member
    LibraryItem* FindSubLibItem(const LinkIdentity& library);

    // -- Who may use what. The caller may be null.
    virtual AccessResult CheckAccessScope(LibraryItem::Scope scope, OrNull<const LinkObj*> caller) const;
    virtual bool NeedsFriendedToReachCommunityScope(const LinkObj& caller) const;
    virtual ItemPosition GetScopeOfAccessControlledItem(const LinkObj& item);
    AccessResult CheckPositionAccess(ItemPosition position, OrNull<const LinkObj*> caller) const;
    static AccessResult CheckForAccessControllingLibraryRestrictions(OrNull<const LinkObj*> caller, OrNull<LinkObj*> callee);

    // -- Good and bad. A bad member tells the units and libraries in this one, unless that is held back.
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
    // Those who are held by this library through references of that kind.
    MgErr TellOwned(KindCode refKind, LinkObj* subObj, LinkObjBadEnum state);
    void SetVersion(const LibVersion& version) { m_facts.version = version; }

private:
    // What its file says; a library that is read again starts anew.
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
    LinkRefWatcher m_container{nullptr};  // the reference to it; a library may have thousands of others
    LibraryFolder m_contents;
    Facts m_facts;
    std::string m_localName;
    MD5Digest m_fileDigest;
    int32_t m_suppressCount = 0;
    bool m_passwordCacheIsValid = false;
};

// A unit that leaves its library may have been the last to need it: the library stays until the end of the scope.
class LibraryHold {
public:
    explicit LibraryHold(JQLibrary* library) : m_library(library) { library->AdjustPurgeability(false); }
    ~LibraryHold() { m_library->AdjustPurgeability(true); }
    LibraryHold(const LibraryHold&) = delete;
    LibraryHold& operator=(const LibraryHold&) = delete;

private:
    JQLibrary* const m_library;
};

// "2.1.3.4"; numbers that are missing are 0.
LibVersion ReadLibVersion(const std::string& text);

bool IsLibraryFileType(QuadChar fileType);
OUTSIDE_API bool IsAnyLibraryTypeFile(OrNull<const PathRef*> path);
