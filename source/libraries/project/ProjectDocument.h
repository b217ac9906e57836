// Project documents, made empty or read from a file or a download.
#pragma once
#include "libraries/project/WideText.h"
#include <compare>
#include <map>
#include <set>
#include <vector>

class CProjectDataItem;
struct DocumentLink;

int32_t CreateProjectData(IjqProjectData** document);  // with an empty project as its root item

// Reads a document. Even after an error, *document may be set, and then belongs to the caller. `path` says where the
// content comes from. Returns kArgErr if no document could be made, kCorruptErr if the content isn't a valid project,
// and kNewerVersionErr if it is newer than the engine. A document of an older version is marked as changed.
[[nodiscard]] MgErr OpenProjectDataFromBuffer(IjqProjectData** document, OrNull<ConstPath> path, const char* bytes, uint32_t size);
// Returns the same errors as OpenProjectDataFromBuffer, and kNotFoundErr if there is no such file, kPermissionErr if it
// may not be read.
[[nodiscard]] MgErr OpenProjectDataFromPath(IjqProjectData** document, ConstPath path, bool convertURLs, int32_t unused = 0);

// ProjectInterfaces.h explains the methods of the interfaces.
class CProjectData final : public CountedObject<IjqProjectData3> {
public:
    CProjectData();
    ~CProjectData();

    int32_t QueryInterface(const _GUID& id, void** object) override;

    int32_t GetVersion(uint32_t* version) override;
    int32_t SetPluginVersion(const char16_t* name, uint32_t version) override { return kNotImplementedResult; }
    int32_t GetPluginVersion(const char16_t* name, uint32_t* version) override;
    int32_t GetType(_jqProjectDataType* type) override;
    int32_t LoadFromURL(const char16_t* absolutePath, int32_t unused) override;
    int32_t LoadFromBuffer(const char* bytes, uint32_t size, int32_t unused) override;
    int32_t IsLoaded(Bool32* loaded) override;
    int32_t Save(OrNull<const char16_t*> absolutePath) override;
    int32_t SetUrl(OrNull<const char16_t*> absolutePath) override;
    int32_t GetUrl(char16_t** url) override;
    int32_t IsDirty(Bool32* dirty) override;
    int32_t SetDirty(Bool32 dirty) override;
    int32_t GetRoot(IjqProjectDataItem** root) override;
    int32_t CreateItem(const char16_t* type, const char16_t* label, IjqProjectDataItem** item) override;
    int32_t GetItemByID(_GUID id, IjqProjectDataItem** item) override;
    int32_t GetItemByPersistentID(OrNull<const char16_t*> labelPath, IjqProjectDataItem** item) override;
    int32_t DefineTypeAlias(_GUID type, const char16_t* alias) override;
    int32_t UndefineTypeAlias(_GUID type) override;
    int32_t AddObserver(IjqProjectDataObserver* observerToKeep) override;
    int32_t RemoveObserver(IjqProjectDataObserver* observer) override;
    int32_t SetAutoUrlConversion(Bool32 enable) override;
    int32_t EnableObserverNotification(Bool32 enable) override;
    int32_t SaveForPrevious(OrNull<const char16_t*> absolutePath, uint32_t version) override;
    int32_t SetRelativizePaths(Bool32 enable) override;

    int32_t SetRoot(CProjectDataItem* item);  // returns kNotImplementedResult for null
    int32_t NewItem(_jqProjectDataType kind, CProjectDataItem** item);  // the caller gets a reference
    CProjectDataItem* Root() const { return m_root; }
    const WideText& Url() const { return m_url; }
    const WideText& FileSystemText() const { return m_fileSystemText; }
    ConstPath FilePath() const { return m_filePath; }  // null without a URL

    DocumentLink* Link() const { return m_link; }
    CProjectDataItem* OwnsItem(IjqProjectDataItem* item);  // returns the item if it belongs to this document, else null
    CProjectDataItem* FindItemByID(const _GUID& id) const;
    CProjectDataItem* FindItemByPersistentID(WideView labelPath) const;
    bool RegisterItemID(const _GUID& id, CProjectDataItem* item);  // returns false if another item has that ID
    void UnregisterItemID(const _GUID& id) { m_items.erase(id); }

    bool IsNotifying() const { return m_suppressed == 0; }
    void OnItemChanged();
    void NotifyObservers(ProjectDocumentEvent event);

    void CacheVersion(uint32_t version);
    [[nodiscard]] MgErr CheckVersion();

    // Convert between absolute paths and the form that the file holds. Return false if the text can't be converted; the
    // caller then uses it unchanged.
    bool RelativizeUrl(const WideText& text, WideText* out, OrNull<const JQContext*> context);
    bool AbsolutizeUrl(const WideText& text, WideText* out);

private:
    struct LessGUID {
        bool operator()(const _GUID& a, const _GUID& b) const { return __builtin_memcmp(&a, &b, sizeof a) < 0; }
    };

    int32_t UpdateFilePath();
    void DropRoot();
    bool SaveTo(ConstPath path, uint32_t version);
    template <class Parse> int32_t Load(const Parse& parse);  // `parse` takes a CProjectDataBuilder& and returns a result

    int32_t m_suppressed = 0;
    bool m_isLoaded = false;
    bool m_convertsURLs = true;
    bool m_relativizesPaths = true;
    int32_t m_isDirty = 0;
    CountedPtr<DocumentLink> m_link;
    CountedPtr<CProjectDataItem> m_root;
    WideText m_url;
    WideText m_fileSystemText;
    Path m_filePath = nullptr;
    std::string m_filePathText;  // text of m_filePath if that is absolute
    std::map<_GUID, CProjectDataItem*, LessGUID> m_items;  // items remove themselves
    uint32_t m_version = 0;
    bool m_isVersionKnown = false;
    std::map<_GUID, WideText, LessGUID> m_aliasOfType;
    std::map<WideText, _GUID> m_typeOfAlias;
    std::set<IjqProjectDataObserver*> m_observers;
};

// Suppresses notifications to the document's observers until the end of the scope.
class QuietDocument {
public:
    explicit QuietDocument(CProjectData* document) : m_document(document) { m_document->EnableObserverNotification(0); }
    QuietDocument(const QuietDocument&) = delete;
    QuietDocument& operator=(const QuietDocument&) = delete;
    ~QuietDocument() { m_document->EnableObserverNotification(1); }

private:
    CProjectData* m_document;
};
