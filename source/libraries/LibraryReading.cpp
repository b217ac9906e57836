// Reads a library and its items from a project document.
#include "context/IPaths.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/paths/PathFunctions.h"
#include "libraries/JQLibrary.h"
#include "libraries/LibraryDataItem.h"
#include "libraries/LibraryDocItems.h"
#include "libraries/LibrarySignature.h"
#include "libraries/project/ItemTypeNames.h"
#include "libraries/project/ProjectPaths.h"
#include "libraries/project/PropertyVariants.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/DataVersion.h"
#include <algorithm>
#include <cstdio>

using DataItem = InterfacePtr<IjqProjectDataItem>;

// -- Attributes

static std::string TextOfWide(OrNull<const char16_t*> text)
{
    // Throws if the conversion fails, so callers run inside CodeOf. A null result becomes an empty
    // string, because a std::string can't be made from a null pointer.
    CProjectStringHell narrow;
    OrThrow(narrow.SetFromWide(text));
    return narrow.CStr() ? narrow.CStr() : "";
}

// Reads one property. A property that can't be read is ignored, except when memory is short: it might be the one that makes an item
// private.
static MgErr LoadProperty(LibraryItem* item, IjqProjectPropertyBag* bag, const std::string& name, OrNull<ReadLibLinkInfoRec*> rec)
{
    JqVariant* read = nullptr;
    int32_t found = 0;
    JQLibrary* const library = item->OwningLibrary();
    const MgErr err = GetPropertyBagItem(library->Identity().GetContext(), bag, name.c_str(), &read, &found, nullptr);
    // Takes ownership of the variant before any return below.
    const std::unique_ptr<JqVariant> value(read);
    // Of the read errors only kMemErr is passed on; a missing or empty property counts as success.
    if (err || !found || !value)
        return err == kMemErr ? err : kNoErr;
    // The contents folder stands for the library itself, so its properties go to the library's
    // attributes.
    return item->IsContentsFolder() ? library->LoadAttribute(name, *value, rec) : item->LoadAttribute(name, *value);
}

// Goes on after a property that fails, so the later ones are still loaded, and returns the first
// error.
static MgErr LoadProperties(LibraryItem* item, IjqProjectPropertyBag* bag, OrNull<ReadLibLinkInfoRec*> rec)
{
    InterfacePtr<IjqEnumPropertyTag> names;
    if (bag->EnumProperties(names.Out()) < 0)
        return kArgErr;
    MgErr first = kNoErr;
    for (OwnedText name; names->Next(1, name.Out(), nullptr) == kYesResult;)
        if (const MgErr err = LoadProperty(item, bag, TextOfWide(name.Get()), rec); err && !first)
            first = err;
    return first;
}

// Loads the properties of one item. For the contents folder it then brings the library's
// attributes up to the current version, which has to wait until the whole set has been read.
MgErr LoadAttributesFromProjectItem(LibraryItem* item, IjqProjectDataItem* data, OrNull<ReadLibLinkInfoRec*> rec)
{
    constexpr uint32_t kFirstVersionWithSortType = 0x10002094;
    const auto bag = InterfacePtr<IjqProjectPropertyBag>::Ask(data, IID_IjqProjectPropertyBag);
    if (!bag)
        return kArgErr;
    // Converting the names can throw, so exceptions become codes here.
    MgErr err = CodeOf([&] { return LoadProperties(item, bag.Get(), rec); });
    if (err || !item->IsContentsFolder())
        return err;
    JQLibrary* const library = item->OwningLibrary();
    err = library->MutateAttributes(gJQAPIVersion, rec);
    // Files that predate this attribute get the value 3 written, so later code finds it present.
    if (!err && VersionShouldMutate(library->FileVersion(), kFirstVersionWithSortType))
        err = item->Attributes().SetInt32("FQ.SortType", 3, true);
    return err;
}

// Reads an existing or new item during a reload. The mark shows that the file still lists the
// item; JQLibrary::LoadAll deletes whatever stays unmarked.
MgErr ReadAgainFromProjectItem(LibraryItem* item, IjqProjectDataItem* data)
{
    // Saved before StartAgain, so that it can be put back if reading fails.
    const LibraryItem::Scope scope = item->GetScope();
    item->StartAgain();
    item->SetMarked(true);
    const MgErr err = LoadAttributesFromProjectItem(item, data, nullptr);
    if (err)
        (void)item->SetScope(scope);  // private items stay private
    item->ResetScope();
    return err;
}

// Without data nothing is read, and in a reload the item isn't marked either.
MgErr InitFromProjectItem(LibraryItem* item, bool reload, OrNull<IjqProjectDataItem*> data)
{
    if (!data)
        return kNoErr;
    return reload ? ReadAgainFromProjectItem(item, data) : LoadAttributesFromProjectItem(item, data, nullptr);
}

// -- Attributes of the library itself

LibVersion ReadLibVersion(const std::string& text)
{
    // Parts missing from the text stay 0, so "3.1" gives 3.1.0.0. Each part is cut to 16 bits:
    // 70000 would become 4464.
    unsigned parts[4] = {};
    (void)std::sscanf(text.c_str(), "%u.%u.%u.%u", &parts[0], &parts[1], &parts[2], &parts[3]);
    return {uint16_t(parts[0]), uint16_t(parts[1]), uint16_t(parts[2]), uint16_t(parts[3])};
}

// The text is either the lock word or a password digest in text form. The lock word leaves the
// stored password unchanged.
MgErr JQLibrary::ReadLock(const std::string& textOrNone)
{
    m_facts.locked = IsLockWord(textOrNone);
    return m_facts.locked ? kNoErr : MD5DigestFromText(&m_facts.password, textOrNone.data(), textOrNone.size());
}

// Resolves relative to the library's own path and by the rules of the file's version. On failure
// *path keeps its value, and the temporary path is destroyed either way.
static MgErr ResolveText(const std::string& text, const JQLibrary* library, PathRef* path)
{
    Path resolved = nullptr;
    const MgErr err = ResolveProjectPathText(text.c_str(), library->Identity().GetPath(), library->FileVersion(), &resolved);
    if (!err)
        *path = *resolved;
    FDestroyPath(&resolved);
    return err;
}

MgErr JQLibrary::ReadHelpPath(const std::string& text)
{
    // Cleared first, so a text that can't be resolved leaves no old path behind.
    m_facts.helpPath = PathRef();
    return ResolveText(text, this, &m_facts.helpPath);
}

// Gives the reference to the container a path to search by. It does nothing if there is no such
// reference, if the container has already been found, or if the file states no path.
MgErr JQLibrary::ReadContainerPath(const std::string& textOrNone)
{
    LinkRef* const container = ContainerRef();
    if (!container || container->GetRefee() || textOrNone.empty())
        return kNoErr;
    PathRef path;
    if (const MgErr err = ResolveText(textOrNone, this, &path))
        return err;
    // A library can't be its own container. Case is ignored, so paths that differ only in case
    // count as equal.
    if (Identity().GetPath() && Identity().GetPath()->IsEqual(path, kIgnoreCase))
        return kCorruptErr;
    // Keeps the container's name and replaces just its path.
    return CodeOf([&] { container->UpdateNameAndResolve(LinkIdentity::LinkIdentityWithPath(container->Identity(), &path), kRefsDoNotFollow); });
}

// One row of the table that links a key to the member function or field that takes its text.
// LoadAttribute uses the first row whose key and version fit.
struct JQLibrary::Attribute {
    const char* key;
    uint32_t lastVersion;  // last file version in which the key has this meaning
    bool onlyFull;  // ignored while only links are read
    MgErr (*read)(JQLibrary* library, const std::string& text);
};
constexpr uint32_t kAllVersions = 0xFFFFFFFF;
// Accepts a key without storing it. A row with this reader keeps the key out of the general
// attributes in m_contents.
static MgErr Ignore(JQLibrary*, const std::string&) { return kNoErr; }

// Two keys can feed one reader: both name keys set the local name, and both lock keys go to
// ReadLock. The older ones have a version limit. In a file of version 0x09000000 the password key
// is past its limit of 0x08004001, so its row is skipped and the value becomes a general
// attribute.
const JQLibrary::Attribute JQLibrary::kAttributes[] = {
    {kLibVersionKey, kAllVersions, false, [](JQLibrary* l, const std::string& text) -> MgErr { return l->m_facts.version = ReadLibVersion(text), kNoErr; }},
    {kLibContainingLibPathKey, kAllVersions, true, [](JQLibrary* l, const std::string& text) { return l->ReadContainerPath(text); }},
    {kLibContainingLibKey, kAllVersions, false, Ignore},
    {kLibDisplayNameKey, 0x08002167, false, [](JQLibrary* l, const std::string& text) -> MgErr { return l->SetLocalName(text), kNoErr; }},
    {kLibLocalNameKey, kAllVersions, false, [](JQLibrary* l, const std::string& text) -> MgErr { return l->SetLocalName(text), kNoErr; }},
    {kLibDescriptionKey, kAllVersions, false, [](JQLibrary* l, const std::string& text) -> MgErr { return l->m_facts.description = text, kNoErr; }},
    {kLibHelpPathKey, kAllVersions, false, [](JQLibrary* l, const std::string& text) { return l->ReadHelpPath(text); }},
    {kLibHelpTagKey, kAllVersions, false, [](JQLibrary* l, const std::string& text) -> MgErr { return l->m_facts.helpTag = text, kNoErr; }},
    {kLibIconKey, kAllVersions, false, Ignore},
    {kLibLockedKey, kAllVersions, false, [](JQLibrary* l, const std::string& text) { return l->ReadLock(text); }},
    {kLibPasswordKey, 0x08004001, false, [](JQLibrary* l, const std::string& text) { return l->ReadLock(text); }},
    {kLibFriendGUIDKey, kAllVersions, false, [](JQLibrary* l, const std::string& text) { return ParseGUIDText(text.c_str(), &l->m_facts.friendGUID); }},
    {kLibFriendGUIDEncryptedKey, kAllVersions, false,
     [](JQLibrary* l, const std::string& text) { return ParseGUIDText(text.c_str(), &l->m_facts.encryptedFriendGUID); }},
    {kLibFriendGUIDSignatureKey, kAllVersions, false,
     [](JQLibrary* l, const std::string& text) { return SHA256DigestFromHexText(&l->m_facts.friendGUIDSignature, text.c_str()); }},
};

// Sends known keys to the table and the rest to the contents folder's attributes. LoadProperty
// calls it once for each property of the root item.
MgErr JQLibrary::LoadAttribute(const std::string& name, const JqVariant& value, OrNull<ReadLibLinkInfoRec*> rec)
{
    constexpr uint32_t kLastVersionWithEmptyMenus = 0x08006024;
    MgErr err = kNoErr;
    for (const Attribute& attribute : kAttributes) {
        if (name != attribute.key || m_fileVersion > attribute.lastVersion)
            continue;
        const std::string text = TextOf(value, &err);
        // While only links are read, a row marked onlyFull is dropped without an error.
        return err || (rec && attribute.onlyFull) ? err : attribute.read(this, text);
    }
    if (name == kLibDefaultMenuKey) {
        // Old files may hold an empty menu, which is skipped like a missing one. The version is
        // tested first, so newer files don't have their value converted to text here.
        const bool isEmpty = m_fileVersion <= kLastVersionWithEmptyMenus && TextOf(value, &err).empty();
        if (err || isEmpty || rec)
            return err;
    }
    // Unknown keys are kept, not rejected.
    return m_contents.LoadAttribute(name, value);
}

// -- Items

LibraryItem* LibraryFolder::FindChild(QuadChar type, const std::string& name, bool onlyUnmarked) const
{
    // Looks at direct children only. With onlyUnmarked, items that this reload has already read
    // are passed over.
    for (const auto& child : m_children)
        if (!(onlyUnmarked && child->IsMarked()) && child->InheritsFrom(type) && child->GetSimpleName() == name)
            return child.get();
    return nullptr;
}

// These types have no file behind them: ReadItem finds them by name in their folder, while the
// remaining leaf items go through a path and an identity.
static bool IsNonFileType(QuadChar type)
{
    return type == LibraryNonFileItem::kType || type == LibraryDataItem::kType || type == kHyperlinkItem || type == kHelpItem;
}

// Creates an item without adding it to the folder. An empty name is refused, since a named item is
// found again by its name.
std::unique_ptr<LibraryItem> LibraryFolder::NewNamedItem(const std::string& name, const _GUID& guid, QuadChar type, MgErr* err)
{
    JQLibrary* const library = OwningLibrary();
    *err = name.empty() ? kArgErr : kNoErr;
    if (*err)
        return nullptr;
    // The given type only says that this is a non-file item; the exact class comes from the GUID.
    if (IsNonFileType(type))
        switch (library->PersistentGUIDToLibItemType(guid)) {
        case kHelpItem: return std::make_unique<LibraryHelpItem>(library, name, guid);
        case kHyperlinkItem: return std::make_unique<LibraryHyperlinkItem>(library, name, guid);
        case LibraryNonFileItem::kType: return std::make_unique<LibraryNonFileItem>(library, name, guid);
        case LibraryDataItem::kType: return std::make_unique<LibraryDataItem>(library, name, guid);
        default:
            DBG_REPORT(kDWarn, "Unknown NonFileItem type: " << library->PersistentGUIDToLibItemType(guid));
            *err = kArgErr;
            return nullptr;
        }
    // Here the GUID alone decides among the folder classes, and one that isn't listed gives a
    // plain folder.
    if (guid == ProjectPropertyFolderItemID)
        return std::make_unique<PropertyFolder>(library, name, guid);
    if (guid == IIOFunctionBlockItemID)
        return std::make_unique<LibraryFunctionBlock>(library, name, guid);
    if (guid == gPropertyDefItemID)
        return library->NewPropertyDefFolder(name, guid, err);
    return std::make_unique<LibraryFolder>(library, name, guid);
}

// In a reload it reuses the child of that name, otherwise it makes a new one. *out is null after
// an error, and also when only links are read, because then no item is made.
MgErr LibraryFolder::FindOrAddNamedItem(bool reload, const _GUID& guid, const std::string& name, QuadChar type, IjqProjectDataItem* data,
                                        LibraryItem** out, LoadState* load, OrNull<ReadLibLinkInfoRec*> rec)
{
    *out = nullptr;
    // In a reload, the first entry named "X" takes the old, unmarked child and marks it. A second
    // "X" finds no unmarked child, falls through to the next test and fails as a duplicate.
    if (LibraryItem* const known = reload ? FindChild(type, name, true) : nullptr) {
        *out = known;
        const MgErr err = MoveItem(known, nullptr, true);
        return err ? err : ReadAgainFromProjectItem(known, data);
    }
    if (FindChild(type, name, false))
        return kCorruptErr;
    // Placed after the test for duplicates, so a links-only read still performs that test.
    if (rec)
        return kNoErr;
    MgErr err = kNoErr;
    std::unique_ptr<LibraryItem> item = NewNamedItem(name, guid, type, &err);
    // Attributes are read before Initialize, so a non-file item can build on them.
    if (!err)
        err = InitFromProjectItem(item.get(), reload, data);
    if (!err && item->InheritsFrom(LibraryNonFileItem::kType))
        err = static_cast<LibraryNonFileItem*>(item.get())->Initialize(load);
    // The item isn't in the folder yet, so returning here frees it.
    if (err)
        return err;
    *out = item.get();
    // Moving the unique_ptr doesn't move the item, so the pointer in *out stays valid.
    AddChild(std::move(item));
    return kNoErr;
}

static bool OnlyForClasses(QuadChar type) { return type == kMemberItem || type == kPropertyDefItem || type == kPrivateDataItem; }

// Refuses item types that don't belong in this kind of library, then creates the matching class.
// Types without a class here are left to the library's own NewSpecialDocItem.
static std::unique_ptr<LibraryDocItem> NewDocItem(JQLibrary* library, QuadChar type, const _GUID& guid, LibraryItem::Scope scope, MgErr* err)
{
    const bool isClass = library->InheritsFrom(kClassLinkObjType);
    // A class may hold anything but plain LibraryKQItem entries; other libraries may hold anything
    // but the three types for classes.
    const bool fits = isClass ? type != LibraryKQItem::kType : !OnlyForClasses(type);
    if (!fits) {
        DBG_REPORT(kDWarn, (isClass ? "A UDClassLibrary cannot include this item type" : "Cannot create this item for anything other than a UDClassLibrary."));
        *err = kFailureErr;
        return nullptr;
    }
    switch (type) {
    case LibraryKQItem::kType: return std::make_unique<LibraryKQItem>(library, guid);
    case LibraryFileItem::kType: return std::make_unique<LibraryFileItem>(library, guid);
    case LibrarySubLibItem::kType: return std::make_unique<LibrarySubLibItem>(library, guid, scope);
    case LibraryVariableItem::kType: return std::make_unique<LibraryVariableItem>(library, guid);
    case PropertyKQItem::kType: return std::make_unique<PropertyKQItem>(library, guid);
    default: return library->NewSpecialDocItem(type, guid, err);
    }
}

// Adds an item that has an identity of its own. In a links-only read the item is created just to
// check that its type fits, and is then dropped.
MgErr LibraryFolder::AddByIdentity(LoadState* load, const LinkIdentity& identity, QuadChar type, const _GUID& guid, bool reload,
                                   OrNull<IjqProjectDataItem*> data, OrNull<ReadLibLinkInfoRec*> rec)
{
    MgErr err = kNoErr;
    std::unique_ptr<LibraryDocItem> item = NewDocItem(OwningLibrary(), type, guid, GetScope(), &err);
    if (err || rec)
        return err;
    // Attributes first, then the link, and the folder last: an item that fails at any step never
    // becomes a child.
    err = InitFromProjectItem(item.get(), reload, data);
    if (!err)
        err = item->InitLinkRef(load, identity);
    if (!err)
        AddChild(std::move(item));
    return err;
}

// -- The walk over the document

template <class Read> static MgErr ForEachChild(IjqProjectDataItem* parent, Read read)
{
    // Calls read for each child in document order and stops at the first error. A parent without
    // children is a success.
    DataItem child;
    int32_t result = parent->GetFirstChild(child.Out());
    while (result == kYesResult && child) {
        if (const MgErr err = read(child.Get()))
            return err;
        // The sibling goes into a second pointer, because the current child has to stay alive
        // while it is asked.
        DataItem next;
        result = child->GetNextSibling(next.Out());
        child = std::move(next);
    }
    // A negative result means that the walk broke off, and a library read halfway must not pass as
    // complete. Other results simply mark the end.
    return result < 0 ? kCorruptErr : kNoErr;
}

// Walks the document and builds the library's items for one load or reload. ReadItem decides by
// GUID: friends go to ReadFriend, folders recurse through ReadFolder, non-file items are found by
// name, and the rest go to ReadDocument with a path. In a reload it reuses and marks old items,
// and gathers the friends for DropOldFriends, which therefore needs a finished ReadItems.
class LibraryReader {
public:
    LibraryReader(JQLibrary* library, bool reload, LoadState* load, OrNull<ReadLibLinkInfoRec*> rec)
        : m_library(library), m_reload(reload), m_load(load), m_rec(rec)
    {
        // Kept from the start, so that ReadDocument can refuse an item which is the container
        // itself. It stays empty if there is no container or its path is unknown.
        if (const LinkRef* const container = library->ContainerRef(); container && container->Identity().GetPath())
            m_containerPath = *container->Identity().GetPath();
    }

    MgErr ReadItems(LibraryFolder* folder, IjqProjectDataItem* parent)
    {
        return ForEachChild(parent, [&](IjqProjectDataItem* child) { return ReadItem(folder, child); });
    }

    // Removes friends that the file no longer lists.
    void DropOldFriends()
    {
        // Uses watchers because references are removed during the loop. Calling this before the
        // whole file has been read would drop friends that are listed further down.
        for (const LinkRefWatcher& ref : WatchRefs(m_library->GetRefs(), LibToFriendRef::kType))
            if (ref.Get() && std::find(m_friends.begin(), m_friends.end(), ref.Get()->Identity()) == m_friends.end())
                (void)ref.Get()->RemoveNoRecurse();
    }

private:
    // What is known about an item before its object exists. The path is filled in only for items
    // with a file.
    struct ItemFacts {
        _GUID guid;
        std::string name;
        PathRef path;
    };

    MgErr ReadItem(LibraryFolder* folder, IjqProjectDataItem* data)
    {
        const auto item = InterfacePtr<IjqProjectDataItem4>::Ask(data, IID_IjqProjectDataItem4);
        ItemFacts facts;
        OwnedText label;
        if (!item || item->GetClass(&facts.guid) < 0 || item->GetLabel(label.Out()) < 0)
            return kCorruptErr;
        facts.name = TextOfWide(label.Get());
        // The list of friends isn't an item: its children are read as friends, and no folder is
        // made for it.
        if (facts.guid == FriendsListItemID)
            return ForEachChild(data, [&](IjqProjectDataItem* child) { return ReadFriend(child); });
        const QuadChar type = m_library->PersistentGUIDToLibItemType(facts.guid);
        if (type == LibraryFolder::kType || type == PropertyFolder::kType || type == kPropertyDefItem)
            return ReadFolder(folder, facts, data);
        LibraryItem* added = nullptr;
        if (IsNonFileType(type))
            return folder->FindOrAddNamedItem(m_reload, facts.guid, facts.name, type, data, &added, m_load, m_rec);
        // Runs only for items that have a file, since folders and non-file items have returned by
        // now.
        const MgErr err = FindPath(data, facts.name, &facts.path);
        return err ? err : ReadDocument(folder, facts, type, data);
    }

    // Reads the folder, then its children, then tells the folder that its contents are there. In a
    // links-only read no folder is made, so the children are read with the enclosing folder
    // instead.
    MgErr ReadFolder(LibraryFolder* folder, const ItemFacts& facts, IjqProjectDataItem* data)
    {
        LibraryItem* added = nullptr;
        MgErr err = folder->FindOrAddNamedItem(m_reload, facts.guid, facts.name, LibraryFolder::kType, data, &added, m_load, m_rec);
        if (!err)
            err = ReadItems(added ? static_cast<LibraryFolder*>(added) : folder, data);
        return err || !added ? err : static_cast<LibraryFolder*>(added)->ContentsRead(m_load);
    }

    // Finds the item's file by its URL. For an item whose name is a path, the URL leads to a place beside the file.
    MgErr FindPath(IjqProjectDataItem* data, const std::string& name, PathRef* path) const
    {
        OwnedText url;
        // Without a URL the item's name serves as a relative path, which IdentityOf later treats
        // as no known place.
        if (data->GetURL(url.Out()) < 0 || !*url.Get()) {
            *path = PathRef(PathRef::kRelative);
            path->Append(name);
            return kNoErr;
        }
        if (const MgErr err = ResolveText(TextOfWide(url.Get()), m_library, path))
            return err;
        if (path->Name() == name)
            return kNoErr;
        *path = path->Parent();
        // One level is removed for the last part and one more for each slash in the name. With the
        // URL at "lib/a/b" and the name "a/c", the path goes back to "lib" before the name is
        // appended.
        for (const char c : name)
            if (c == '/')
                *path = path->Parent();
        path->Append(name);
        return kNoErr;
    }

    bool IsSamePlace(const PathRef& a, const PathRef& b) const
    {
        // An empty path matches nothing, so a library without a known container or place doesn't
        // reject its items. The second test catches paths that differ in text but lead to the same
        // place.
        return a.Depth() > 0 && (a.IsEqual(b, kIgnoreCase) || Component<IPaths>::Get().DoPseudoPathsMatch(&a, &b, m_library->Identity().GetContext()));
    }

    LinkIdentity IdentityOf(const LibraryFolder* folder, const ItemFacts& facts, QuadChar type) const
    {
        // Starts from the library's full name, to which the item's file name is added at the end.
        // Plain files are not qualified, so the name is cleared for them.
        QualifiedName name = m_library->Identity().GetName();
        if (type == LibraryFileItem::kType)
            name.Clear();
        else if (folder->Is(LibraryFunctionBlock::kType)) {
            // Inside a function block, the block's name takes the place of the library's:
            // "Outer.lib:My.lib" with the block "Run" becomes "Outer.lib:Run".
            name.RemovePart(name.GetNumParts() - 1);
            OrThrow(name.InsertPart(folder->GetSimpleName(), name.GetNumParts()));
        }
        const bool isAbsolute = FIsAPathOfType(&facts.path, kAbsPathCode);
        // The label steps in when the path has no last part. A path is passed on only if it is
        // absolute.
        const std::string& fileName = facts.path.Name().empty() ? facts.name : facts.path.Name();
        return LinkIdentity::LinkIdentityOrEmptyPath(NameInLibrary(name, fileName), m_library->Identity().GetContext(), isAbsolute ? &facts.path : nullptr);
    }

    // Tells whether the library lists the identity. There may be thousands of items, so they are sorted into buckets by the last part of
    // their names.
    bool IsListed(const LinkIdentity& identity) const
    {
        // Friends are left out, because being a friend doesn't make something an item. The
        // references of other libraries share the buckets, hence the test of the refer.
        for (LinkRef* const ref : gBuckets[identity.GetBucket()].refs)
            if (ref->InheritsFrom(LibraryLinkRef::kType) && !ref->InheritsFrom(LibToFriendRef::kType) && ref->GetRefer() == m_library &&
                ref->Identity().CompareLastPart(identity) == 0)
                return true;
        return false;
    }

    // Finds the item that a reloaded library had before. A reference that has found its member knows the member's real place, which may
    // differ from that in the library's file.
    LibraryDocItem* FindItemOfReload(const LinkIdentity& identity) const
    {
        // Second choice: the first item whose reference has found its member and has an equal
        // identity, though the last part compares differently. An exact match returns at once,
        // even if it comes later.
        LibraryDocItem* elsewhere = nullptr;
        for (LinkRefIterator refs(m_library->GetRefs(), LibraryLinkRef::kType); refs.More(); refs.Next()) {
            const auto* const ref = static_cast<LibraryLinkRef*>(refs.Current());
            LibraryDocItem* const item = ref->GetReferItem();
            // Marked items already belong to an earlier entry of this file, so one old item isn't
            // used twice.
            if (!item || item->IsMarked() || !(ref->Identity() == identity))
                continue;
            if (ref->Identity().CompareLastPart(identity) == 0)
                return item;
            if (ref->GetRefee() && !elsewhere)
                elsewhere = item;
        }
        return elsewhere;
    }

    // Reads an item that has a file. In a reload it moves the old item into this folder and reads
    // it again, which keeps the item object; otherwise it checks the identity and adds a new one.
    MgErr ReadDocument(LibraryFolder* folder, const ItemFacts& facts, QuadChar type, IjqProjectDataItem* data)
    {
        const PathRef own(m_library->Identity().GetPath());
        if (IsSamePlace(m_containerPath, facts.path) || IsSamePlace(own, facts.path))
            return kCorruptErr;  // a library can't contain itself
        // The library may adjust the identity, so the searches and checks below work with the
        // adapted one.
        const LinkIdentity identity = m_library->AdaptItemIdentity(IdentityOf(folder, facts, type), type);
        if (m_reload) {
            if (LibraryDocItem* const item = FindItemOfReload(identity)) {
                const MgErr err = folder->MoveItem(item, nullptr, true);
                return err ? err : ReadAgainFromProjectItem(item, data);
            }
        } else {
            // An identity listed twice makes the file corrupt. Variable items are exempt, and so
            // is a links-only read.
            if (!m_rec && !(facts.guid == VariableItemID) && IsListed(identity))
                return kCorruptErr;
            MgErr err = kNoErr;
            // If the library declines the identity but leaves err at kNoErr, the item is skipped
            // and the load goes on.
            if (!m_library->ValidateItemIdent(identity, type, &err))
                return err;
        }
        return folder->AddByIdentity(m_load, identity, type, facts.guid, m_reload, data, m_rec);
    }

    // Accepts just the two friend GUIDs; anything else in the list counts as damage.
    MgErr ReadFriend(IjqProjectDataItem* data)
    {
        const auto item = InterfacePtr<IjqProjectDataItem4>::Ask(data, IID_IjqProjectDataItem4);
        _GUID guid{};
        OwnedText label;
        if (!item || item->GetClass(&guid) < 0 || item->GetLabel(label.Out()) < 0)
            return kCorruptErr;
        const bool isLibrary = guid == FriendedLibraryItemID;
        if (!isLibrary && !(guid == FriendedKQItemID))
            return kCorruptErr;
        const std::string name = TextOfWide(label.Get());
        PathRef path;
        if (const MgErr err = FindPath(data, name, &path))
            return err;
        const bool isAbsolute = FIsAPathOfType(&path, kAbsPathCode);
        const LinkIdentity identity =
            LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName(name), m_library->Identity().GetContext(), isAbsolute ? &path : nullptr);
        // Noted before AddFriend and for known friends too, because DropOldFriends removes every
        // friend that isn't in this list.
        m_friends.push_back(identity);
        const MgErr err = m_rec ? kNoErr : m_library->AddFriend(identity, isLibrary);
        // A file that names the library itself or a foreign object as a friend can't be valid, so
        // both errors become kCorruptErr.
        return err == kItselfAsFriendErr || err == kForeignFriendErr ? kCorruptErr : err;
    }

    JQLibrary* const m_library;
    const bool m_reload;
    LoadState* const m_load;
    ReadLibLinkInfoRec* const m_rec;
    PathRef m_containerPath;
    std::vector<LinkIdentity> m_friends;
};

// Wraps LoadAll so that a failed reload gets back its old facts and local name. A first load has
// nothing to restore, and its caller discards the library.
MgErr JQLibrary::Load(IjqProjectDataItem* root, bool reload, LoadState* load, OrNull<ReadLibLinkInfoRec*> rec)
{
    return CodeOf([&] {
        const LibraryHold hold(this);
        // Copied before LoadAll, which clears both at its start.
        const Facts facts = m_facts;
        const std::string localName = m_localName;
        const MgErr err = LoadAll(root, reload, load, rec);
        if (err && reload) {
            m_facts = facts;
            m_localName = localName;
        }
        return err;
    });
}

// Does the reading for Load. The CodeOf in here matters: an exception that got past it would skip
// the restoring in Load.
MgErr JQLibrary::LoadAll(IjqProjectDataItem* root, bool reload, LoadState* load, OrNull<ReadLibLinkInfoRec*> rec)
{
    return CodeOf([&] {
        // Cleared first, so a file without a name key leaves no old name.
        SetLocalName("");
        if (reload) {
            m_facts = {};
            m_contents.StartAgain();
        }
        // The library's own attributes come before the items, since resolving and checking items
        // depends on the library's facts.
        if (const MgErr err = LoadAttributesFromProjectItem(&m_contents, root, rec))
            return err;
        // Marks must be clear before the walk, because afterwards an unmarked item means that the
        // file no longer lists it.
        if (reload)
            m_contents.ClearMarks();
        LibraryReader reader(this, reload, load, rec);
        const MgErr err = reader.ReadItems(&m_contents, root);
        if (!err && reload) {
            // Reached only after the whole document was read without an error; after a partial
            // walk this would delete items that the file still lists.
            m_contents.DeleteUnmarked();
            reader.DropOldFriends();
            (void)TellRefersIChanged();  // units that are no longer members become bad
            (void)TellRefersMyAccessScopeChanged();
        }
        return err;
    });
}
