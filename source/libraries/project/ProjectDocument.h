// Project documents: new ones, and those read from files and downloads.
#pragma once
#include "libraries/project/WideText.h"
#include <compare>
#include <map>
#include <set>
#include <vector>

class CProjectDataItem;
struct DocumentLink;

int32_t CreateProjectData(IjqProjectData** document);  // with an empty project as its root

// Whatever the result, *document may hold a document, which belongs to the caller. The path says where the contents come
// from and may be null. kArgErr: no document could be made; kCorruptErr: the contents are no sound project; kNewerVersionErr:
// they are newer than the engine. A document of an older version is marked dirty.
[[nodiscard]] MgErr OpenProjectDataFromBuffer(IjqProjectData** document, OrNull<ConstPath> path, const char* bytes, uint32_t size);
// Also kNotFoundErr: there is no such file; kPermissionErr: it may not be read.
[[nodiscard]] MgErr OpenProjectDataFromPath(IjqProjectData** document, ConstPath path, bool convertURLs, int32_t unused = 0);

// The interfaces' methods stand in ProjectInterfaces.h.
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
    int32_t CreateItem(const char16_t* type, const char16_t* label, IjqProjectDataItem** item) override;  // type: a name of ItemTypeNames.h, or "{GUID}"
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

    int32_t SetRoot(CProjectDataItem* item);  // kNotImplementedResult: null
    int32_t NewItem(_jqProjectDataType kind, CProjectDataItem** item);  // with a reference for the caller
    CProjectDataItem* Root() const { return m_root; }
    const WideText& Url() const { return m_url; }
    const WideText& FileSystemText() const { return m_fileSystemText; }
    ConstPath FilePath() const { return m_filePath; }  // null without a URL

    DocumentLink* Link() const { return m_link; }
    CProjectDataItem* OwnsItem(IjqProjectDataItem* item);  // the item if it is one of this document, else null
    CProjectDataItem* FindItemByID(const _GUID& id) const;
    CProjectDataItem* FindItemByPersistentID(WideView labelPath) const;
    bool RegisterItemID(const _GUID& id, CProjectDataItem* item);  // false: another item has that ID
    void UnregisterItemID(const _GUID& id) { m_items.erase(id); }

    bool IsNotifying() const { return m_suppressed == 0; }
    void OnItemChanged();
    void NotifyObservers(ProjectDocumentEvent event);

    void CacheVersion(uint32_t version);
    [[nodiscard]] MgErr CheckVersion();

    // URLs and relative paths as the file holds them, and as the engine does. False: the caller keeps the text.
    bool RelativizeUrl(const WideText& text, WideText* out, OrNull<const JQContext*> context);
    bool AbsolutizeUrl(const WideText& text, WideText* out);

private:
    struct LessGUID {
        bool operator()(const _GUID& a, const _GUID& b) const { return __builtin_memcmp(&a, &b, sizeof a) < 0; }
    };

    int32_t UpdateFilePath();
    void DropRoot();
    bool SaveTo(ConstPath path, uint32_t version);
    template <class Parse> int32_t Load(const Parse& parse);  // parse(CProjectDataBuilder&) gives a result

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
    std::string m_filePathText;  // of an absolute one
    std::map<_GUID, CProjectDataItem*, LessGUID> m_items;  // which take themselves out
    uint32_t m_version = 0;
    bool m_isVersionKnown = false;
    std::map<_GUID, WideText, LessGUID> m_aliasOfType;
    std::map<WideText, _GUID> m_typeOfAlias;
    std::set<IjqProjectDataObserver*> m_observers;
};

// Keeps the observers of a document quiet.
class QuietDocument {
public:
    explicit QuietDocument(CProjectData* document) : m_document(document) { m_document->EnableObserverNotification(0); }
    QuietDocument(const QuietDocument&) = delete;
    QuietDocument& operator=(const QuietDocument&) = delete;
    ~QuietDocument() { m_document->EnableObserverNotification(1); }

private:
    CProjectData* m_document;
};
