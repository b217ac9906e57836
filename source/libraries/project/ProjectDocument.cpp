/*
 * Holds a project document: its root item, its location, its version and the observers of its
 * changes. Items are made by NewItem and join the document through SetRoot or through a parent
 * item; a map finds them by ID, and a walk from the root finds them by path. The version is read
 * from the root when it is first needed, and forgotten when the root changes. Changes of items
 * arrive in OnItemChanged, which marks the document and notifies observers unless notification is
 * suppressed.
 */
#include "libraries/project/ProjectDocument.h"
#include "files/paths/PathFunctions.h"
#include "hyx/osdep/NumberText.h"
#include "hyx/osdep/SystemTime.h"
#include "libraries/project/ProjectItem.h"
#include "libraries/project/ProjectText.h"
#include "types/core/variants/DataVersion.h"

using fq::hyx::EmptyIfNull;

CProjectData::CProjectData() : m_link(new DocumentLink(this)) {}

CProjectData::~CProjectData()
{
    // The items go while the link still points to this document. Whoever holds the link afterwards
    // finds a null pointer.
    DropRoot();
    m_link->document = nullptr;
    FDestroyPath(&m_filePath);
}

int32_t CProjectData::QueryInterface(const _GUID& id, void** object)
{
    return GiveInterface(static_cast<IjqProjectData3*>(this), {IID_IjqProjectData, IID_IjqProjectData2, IID_IjqProjectData3}, id, object);
}

// The file's version

int32_t CProjectData::GetVersion(uint32_t* version)
{
    if (!version)
        return kNullPointerResult;
    if (!m_isVersionKnown) {
        uint32_t read = gJQAPIVersion;
        WideText text;
        // A root without the attribute is given the current version. A document without a root
        // also counts as current.
        if (m_root && !Succeeded(m_root->GetAttribute(u"JQVersion", &text))) {
            m_root->SetDocumentVersion(read);
        } else if (text.find(u'.') != WideText::npos) {
            read = 0x08006125;  // the last version that wrote it in this form
        } else if (m_root) {
            try {
                // The text is hexadecimal: "8006125" gives 0x08006125. After a failure nothing is
                // cached, so the next call tries again.
                read = fq::hyx::osdep::StringToUInt32(text.c_str(), 16);
            } catch (const fq::hyx::exception::UnableToConvert&) {
                return kFailedResult;
            }
        }
        CacheVersion(read);
    }
    *version = m_version;
    return kYesResult;
}

void CProjectData::CacheVersion(uint32_t version)
{
    m_version = version;
    m_isVersionKnown = true;
}

MgErr CProjectData::CheckVersion()
{
    uint32_t version;
    if (!Succeeded(GetVersion(&version)))
        return kCorruptErr;
    // An older file counts as changed as soon as it is checked. This sets only the flag and
    // doesn't notify observers.
    if (version < gJQAPIVersion)
        SetDirty(1);
    return version > gJQAPIVersion ? kNewerVersionErr : kNoErr;
}

// Returns the version of a plugin. No plugin is ever registered.
int32_t CProjectData::GetPluginVersion(const char16_t* name, uint32_t* version)
{
    *version = 0xFFFFFFFF;
    return kNoResult;
}

// State

int32_t CProjectData::GetType(_jqProjectDataType* type) { return m_root ? m_root->GetType(type) : kFailedResult; }

int32_t CProjectData::IsLoaded(Bool32* loaded) { return GiveValue(m_isLoaded, loaded); }

int32_t CProjectData::IsDirty(Bool32* dirty) { return GiveValue(m_isDirty, dirty); }

int32_t CProjectData::SetDirty(Bool32 dirty)
{
    m_isDirty = dirty;
    return kYesResult;
}

int32_t CProjectData::SetAutoUrlConversion(Bool32 enable)
{
    m_convertsURLs = enable;
    return kYesResult;
}

int32_t CProjectData::SetRelativizePaths(Bool32 enable)
{
    m_relativizesPaths = enable;
    return kYesResult;
}

int32_t CProjectData::SetUrl(OrNull<const char16_t*> absolutePath)
{
    // The new URL is kept even if no path can be made from it.
    m_url = EmptyIfNull(absolutePath);
    return UpdateFilePath();
}

int32_t CProjectData::GetUrl(char16_t** url)
{
    try {
        return GiveText(m_url, url);
    } catch (const std::bad_alloc&) {
        return kNoMemoryResult;
    }
}

// Derives the path and both texts from m_url. They are cleared first, so a failure can't leave
// values of the former URL behind.
int32_t CProjectData::UpdateFilePath()
{
    FDestroyPath(&m_filePath);
    m_filePathText.clear();
    m_fileSystemText.clear();
    if (m_url.empty())
        return kYesResult;
    std::string narrow;
    if (!NarrowText(m_url, &narrow))  // with replaced characters, the name would be another file's
        return kFailedResult;
    m_fileSystemText = WideText(ProjectLocation(m_url.c_str()).ToFileSystemText().view());
    if (!NarrowText(m_fileSystemText, &narrow) || FFileSystemCStrToPath(narrow.c_str(), &m_filePath))
        return kFailedResult;
    // The display text is made only for an absolute path that isn't empty. It is optional: if it
    // can't be made, it stays empty and the result is still a success.
    if (FIsAbsPath(m_filePath) && !FIsEmptyPath(m_filePath) && m_filePath->ToStringCore(&m_filePathText, PathRef::kStringDisplay))
        m_filePathText.clear();
    return kYesResult;
}

// Items

void CProjectData::DropRoot()
{
    // The local pointer releases the root at the end of the function, so code that runs while
    // items are destroyed already sees a document without root.
    const CountedPtr<CProjectDataItem> root = std::move(m_root);
    m_root = nullptr;
    m_isVersionKnown = false;
}

int32_t CProjectData::SetRoot(CProjectDataItem* item)
{
    if (!item)
        return kNotImplementedResult;
    m_root = item;
    // The cached version belongs to the former root.
    m_isVersionKnown = false;
    return kYesResult;
}

int32_t CProjectData::GetRoot(IjqProjectDataItem** root)
{
    if (!root)
        return kNotImplementedResult;
    *root = nullptr;
    return m_root ? m_root->QueryInterface(IID_IjqProjectDataItem, reinterpret_cast<void**>(root)) : kFailedResult;
}

int32_t CProjectData::NewItem(_jqProjectDataType kind, CProjectDataItem** item)
{
    if (!item)
        return kNullPointerResult;
    *item = nullptr;
    try {
        CountedPtr<CProjectDataItem> made(new CProjectDataItem(this, kind));
        // Other kinds of elements don't get an ID here.
        if (kind == kUnknownElement || kind == kItemElement) {
            _GUID id;
            fq::hyx::osdep::MakeGUID(&id);
            made->SetID(id);
        }
        // The local pointer gives up its reference on return; this one belongs to the caller, who
        // must release it.
        made->AddRef();
        *item = made;
        return kYesResult;
    } catch (const std::bad_alloc&) {
        return kNoMemoryResult;
    }
}

// The new item isn't attached to the tree; the caller must do that.
int32_t CProjectData::CreateItem(const char16_t* type, const char16_t* label, IjqProjectDataItem** item)
{
    if (!type || !label || !item)
        return kNullPointerResult;
    const QuietDocument quiet(this);
    *item = nullptr;
    InterfacePtr<CProjectDataItem> made;
    if (const int32_t result = NewItem(kItemElement, made.Out()); !Succeeded(result))
        return result;
    if (!Succeeded(made->SetAttribute(u"Type", type)) || !Succeeded(made->SetAttribute(u"Label", label)))
        return kFailedResult;
    return made->QueryInterface(IID_IjqProjectDataItem, reinterpret_cast<void**>(item));
}

// Returns null for an item of another document. The cast is made only after the item has named
// this document as its own. The result isn't counted for the caller, and the argument must not be
// null.
CProjectDataItem* CProjectData::OwnsItem(IjqProjectDataItem* item)
{
    InterfacePtr<IjqProjectData> document;
    if (!Succeeded(item->GetDocument(document.Out())) || document.Get() != this)
        return nullptr;
    return static_cast<CProjectDataItem*>(item);
}

CProjectDataItem* CProjectData::FindItemByID(const _GUID& id) const
{
    auto found = m_items.find(id);
    return found == m_items.end() ? nullptr : found->second;
}

// Returns false if the ID is already in use; the earlier item then keeps it.
bool CProjectData::RegisterItemID(const _GUID& id, CProjectDataItem* item) { return m_items.try_emplace(id, item).second; }

// Walks down from the root, one segment at a time. The first character is taken to be a slash and
// skipped, so an empty path or "/" gives the root. A backslash before a slash makes it part of the
// name: "/A/b\/c" leads to the child "A" and then to its child "b/c". A segment that isn't found
// ends the walk with null.
CProjectDataItem* CProjectData::FindItemByPersistentID(WideView path) const
{
    CProjectDataItem* item = m_root;
    WideText segment;
    for (size_t position = 1; item && position < path.size();) {
        size_t slash = path.find(u'/', position);
        if (slash != WideView::npos && slash > position && path[slash - 1] == u'\\') {
            segment.append(path, position, slash - 1 - position).append(1, u'/');
            position = slash + 1;
            if (position < path.size())
                continue;
            // The path ends with an escaped slash, so the segment is complete and nothing more is
            // appended to it.
            position = slash = path.size();
        }
        // Without another slash, the count is larger than the rest of the path, and append stops
        // at its end.
        segment.append(path, position, slash - position);
        item = item->FindChildBySegment(segment);
        segment.clear();
        position = slash == WideView::npos ? path.size() : slash + 1;
    }
    return item;
}

// Sets the result to null before the search result is used, so the caller never reads an old
// pointer after a failure.
static int32_t GiveFound(CProjectDataItem* found, IjqProjectDataItem** item)
{
    if (!item)
        return kNullPointerResult;
    *item = nullptr;
    return found ? found->QueryInterface(IID_IjqProjectDataItem, reinterpret_cast<void**>(item)) : kFailedResult;
}

int32_t CProjectData::GetItemByID(_GUID id, IjqProjectDataItem** item) { return GiveFound(FindItemByID(id), item); }

int32_t CProjectData::GetItemByPersistentID(OrNull<const char16_t*> path, IjqProjectDataItem** item)
{
    return GiveFound(FindItemByPersistentID(EmptyIfNull(path)), item);
}

// Type aliases

int32_t CProjectData::DefineTypeAlias(_GUID type, const char16_t* alias)
{
    const WideText name = EmptyIfNull(alias);
    // The first definition wins. A type or a name that is already known changes nothing, but still
    // returns success. Both maps change together, so each is the reverse of the other.
    if (!m_aliasOfType.contains(type) && !m_typeOfAlias.contains(name)) {
        m_aliasOfType.emplace(type, name);
        m_typeOfAlias.emplace(name, type);
    }
    return kYesResult;
}

int32_t CProjectData::UndefineTypeAlias(_GUID type)
{
    auto known = m_aliasOfType.find(type);
    if (known != m_aliasOfType.end()) {
        // The name must be used before the next line destroys it.
        m_typeOfAlias.erase(known->second);
        m_aliasOfType.erase(known);
    }
    return kYesResult;
}

// Observers

int32_t CProjectData::AddObserver(IjqProjectDataObserver* observerToKeep)
{
    if (!observerToKeep)
        return kNullPointerResult;
    m_observers.insert(observerToKeep);
    return kYesResult;
}

int32_t CProjectData::RemoveObserver(IjqProjectDataObserver* observer)
{
    if (!observer)
        return kNullPointerResult;
    return m_observers.erase(observer) ? kYesResult : kBadArgumentResult;
}

int32_t CProjectData::EnableObserverNotification(Bool32 enable)
{
    // This is a counter, not a switch: two calls that disable and one that enables leave it raised
    // by one.
    m_suppressed += enable ? -1 : 1;
    return kYesResult;
}

void CProjectData::NotifyObservers(ProjectDocumentEvent event)
{
    if (!IsNotifying())
        return;
    // An observer might release the last other reference to the document during the loop.
    const CountedPtr<CProjectData> kept(this);
    // Observers may add and remove observers, themselves included, while they are called.
    for (auto next = m_observers.begin(); next != m_observers.end();) {
        IjqProjectDataObserver* const observer = *next;
        observer->OnDocumentEvent(event, this);
        // Searches by the pointer's value instead of advancing the iterator, which is invalid if
        // the observer has removed itself. The observer isn't accessed again. One that was added
        // meanwhile is still called if it sorts after this one.
        next = m_observers.upper_bound(observer);
    }
}

void CProjectData::OnItemChanged()
{
    // While notification is suppressed, a change doesn't mark the document as dirty either.
    if (!IsNotifying())
        return;
    // The flag is set first, so observers already find the document dirty.
    SetDirty(1);
    NotifyObservers(kDocumentChanged);
}
