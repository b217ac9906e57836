// Folders of a library. Plain ones come first among what a folder holds, in a run of their own.
#pragma once
#include "libraries/LibraryItem.h"
#include <vector>

// The kType of an item that stands for a file, a nested library or a variable: a LibraryDocItem.
using DocItemKind = QuadChar;

// Its kType: a folder's, or that of an entry without a file.
using NamedItemKind = QuadChar;

class IjqProjectDataItem;
class LibraryDocItem;
class LinkIdentity;
class ReadLibLinkInfoRec;

class LibraryFolder : public LibraryItem {
public:
    static constexpr QuadChar kType = kFolderItem;

    LibraryFolder(JQLibrary* library, const std::string& name, const _GUID& guid, bool isContentsFolder = false)
        : LibraryItem(library, guid), m_name(name), m_isContentsFolder(isContentsFolder)
    {
    }
    QuadChar GetType() const override { return kType; }
    bool InheritsFrom(KindCode type) const override { return type == kType || LibraryItem::InheritsFrom(type); }
    std::string GetSimpleName() const override { return m_name; }
    bool IsContentsFolder() const override { return m_isContentsFolder; }
    virtual void Rename(const std::string& name) { m_name = name; }
    MgErr Delete(bool loadIfMissing) override;
    MgErr SetScope(Scope scope) override;  // also kNoScope
    void ResetScope() override;

    // What it holds, until that changes.
    const std::vector<std::unique_ptr<LibraryItem>>& Children() const { return m_children; }
    // Behind the item after, or else first, or last with append. Throws std::bad_alloc, and then the item is gone.
    virtual void AddChildInOrder(std::unique_ptr<LibraryItem> item, OrNull<const LibraryItem*> after, bool append);
    void AddChild(std::unique_ptr<LibraryItem> item) { AddChildInOrder(std::move(item), nullptr, true); }
    virtual std::unique_ptr<LibraryItem> TakeChild(const LibraryItem* item);  // null: it is none of its own
    // An item of the same library, from wherever it is. kArgErr: the item holds this folder, or is in none.
    [[nodiscard]] MgErr MoveItem(LibraryItem* item, OrNull<const LibraryItem*> after, bool append);  // one that is in a folder, and doesn't hold this one

    // -- For reading the library from its file. The record: only links are read, and nothing is made.
    // Folders and named entries. The out pointer is null without an item. kCorruptErr: there is one of that name.
    [[nodiscard]] MgErr FindOrAddNamedItem(bool reload, const _GUID& guid, const std::string& name, NamedItemKind type, IjqProjectDataItem* data,
                                           LibraryItem** out, LoadState* load, OrNull<ReadLibLinkInfoRec*> rec);
    [[nodiscard]] virtual MgErr AddByIdentity(LoadState* load, const LinkIdentity& identity, DocItemKind type, const _GUID& guid, bool reload,
                                              OrNull<IjqProjectDataItem*> data, OrNull<ReadLibLinkInfoRec*> rec);
    virtual MgErr ContentsRead(LoadState* load) { return kNoErr; }  // once all that it holds in the file is there
    void ClearMarks();
    void DeleteUnmarked();

private:
    LibraryItem* FindChild(NamedItemKind type, const std::string& name, bool onlyUnmarked) const;
    std::unique_ptr<LibraryItem> NewNamedItem(const std::string& name, const _GUID& guid, NamedItemKind type, MgErr* err);
    void PropagateScope();

    std::string m_name;
    std::vector<std::unique_ptr<LibraryItem>> m_children;
    const bool m_isContentsFolder;
};

// The folder of a property of a class, which holds the units that read and write it.
class PropertyFolder final : public LibraryFolder {
public:
    static constexpr QuadChar kType = MakeQuadChar("XIPF");

    using LibraryFolder::LibraryFolder;
    QuadChar GetType() const override { return kType; }
    bool InheritsFrom(KindCode type) const override { return type == kType || LibraryFolder::InheritsFrom(type); }

    // kNoAttributeErr: it has none. Without a help tag or a description these are empty.
    [[nodiscard]] MgErr GetLongName(std::string* text);
    [[nodiscard]] MgErr SetLongName(const std::string& text);
    [[nodiscard]] MgErr GetIdentifier(std::string* text);
    [[nodiscard]] MgErr SetIdentifier(const std::string& text);
    [[nodiscard]] MgErr GetDescription(std::string* text);
    [[nodiscard]] MgErr SetDescription(const std::string& text);
    [[nodiscard]] MgErr GetHelpTag(std::string* text);
    [[nodiscard]] MgErr SetHelpTag(const std::string& text);
};

class LibraryFunctionBlock final : public LibraryFolder {
public:
    static constexpr QuadChar kType = MakeQuadChar("LBFB");

    using LibraryFolder::LibraryFolder;
    QuadChar GetType() const override { return kType; }
    bool InheritsFrom(KindCode type) const override { return type == kType || LibraryFolder::InheritsFrom(type); }
};

// Reads all properties of the data item: the library gets those of its contents folder, an item its own. The first error,
// after all of them. kArgErr: it has no properties.
[[nodiscard]] MgErr LoadAttributesFromProjectItem(LibraryItem* item, IjqProjectDataItem* data, OrNull<ReadLibLinkInfoRec*> rec);
[[nodiscard]] MgErr InitFromProjectItem(LibraryItem* item, bool reload, OrNull<IjqProjectDataItem*> data);
[[nodiscard]] MgErr ReadAgainFromProjectItem(LibraryItem* item, IjqProjectDataItem* data);          // and marks it
