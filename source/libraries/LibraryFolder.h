// Folders of a library. Among a folder's items, plain folders always come first.
#pragma once
#include "libraries/LibraryItem.h"
#include <vector>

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
    MgErr SetScope(Scope scope) override;  // accepts kNoScope
    void ResetScope() override;

    // Valid until the folder's content changes.
    const std::vector<std::unique_ptr<LibraryItem>>& Children() const { return m_children; }
    // Adds the item behind `after`. If that is null, adds it first or, with `append`, last. Throws std::bad_alloc; the
    // item is then deleted.
    virtual void AddChildInOrder(std::unique_ptr<LibraryItem> item, OrNull<const LibraryItem*> after, bool append);
    void AddChild(std::unique_ptr<LibraryItem> item) { AddChildInOrder(std::move(item), nullptr, true); }
    virtual std::unique_ptr<LibraryItem> TakeChild(const LibraryItem* item);  // returns null if the item isn't in this folder
    // Moves an item of the same library, wherever it is, behind `after` or into this folder. Returns kArgErr if the
    // item is in no folder, or contains the target folder.
    [[nodiscard]] MgErr MoveItem(LibraryItem* item, OrNull<const LibraryItem*> after, bool append);

    // -- For reading the library from its file. With `rec` only links are read, and nothing is made.
    // Finds or adds a folder or a named entry. *out is null if there is no item. Returns kCorruptErr if there is an
    // item of that name already.
    [[nodiscard]] MgErr FindOrAddNamedItem(bool reload, const _GUID& guid, const std::string& name, QuadChar type, IjqProjectDataItem* data,
                                           LibraryItem** out, LoadState* load, OrNull<ReadLibLinkInfoRec*> rec);
    [[nodiscard]] virtual MgErr AddByIdentity(LoadState* load, const LinkIdentity& identity, QuadChar type, const _GUID& guid, bool reload,
                                              OrNull<IjqProjectDataItem*> data, OrNull<ReadLibLinkInfoRec*> rec);
    virtual MgErr ContentsRead(LoadState* load) { return kNoErr; }  // called when the folder's content has been read from the file
    void ClearMarks();
    void DeleteUnmarked();

private:
    LibraryItem* FindChild(QuadChar type, const std::string& name, bool onlyUnmarked) const;
    std::unique_ptr<LibraryItem> NewNamedItem(const std::string& name, const _GUID& guid, QuadChar type, MgErr* err);
    void PropagateScope();

    std::string m_name;
    std::vector<std::unique_ptr<LibraryItem>> m_children;
    const bool m_isContentsFolder;
};

// The folder of a class's property. It holds the units that read and write the property.
class PropertyFolder final : public LibraryFolder {
public:
    static constexpr QuadChar kType = MakeQuadChar("XIPF");

    using LibraryFolder::LibraryFolder;
    QuadChar GetType() const override { return kType; }
    bool InheritsFrom(KindCode type) const override { return type == kType || LibraryFolder::InheritsFrom(type); }

    // These return kNoAttributeErr if the folder has no such attribute. A missing help tag or description is returned
    // as an empty text.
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

// Reads all properties of the data item into the attributes of `item`. Properties of the contents folder become
// attributes of the library. Continues after an error and returns the first one. Returns kArgErr if the data item has
// no properties.
[[nodiscard]] MgErr LoadAttributesFromProjectItem(LibraryItem* item, IjqProjectDataItem* data, OrNull<ReadLibLinkInfoRec*> rec);
[[nodiscard]] MgErr InitFromProjectItem(LibraryItem* item, bool reload, OrNull<IjqProjectDataItem*> data);
[[nodiscard]] MgErr ReadAgainFromProjectItem(LibraryItem* item, IjqProjectDataItem* data);          // also marks the item
