// What a library lists: a tree of folders, documents (units, files and nested libraries, which the linker loads) and
// named entries. Every item has a GUID for its kind, an access scope, and named attributes from the library's file. A
// folder owns its items, and the library owns its contents folder. Main thread.
#pragma once
#include "core/IUnknown.h"
#include "links/items/LibraryDataLinks.h"

class JQLibrary;
class LibraryFolder;
class LoadState;

inline constexpr _GUID HelpItemID = GuidOf("9D8C2841-BA99-4019-95DF-E075C305D0E0");
inline constexpr _GUID HyperLinkItemID = GuidOf("CC472C20-0441-48DC-AF25-3E82ECC9376F");
inline constexpr _GUID IOServerItemID = GuidOf("55B66CBD-2EE0-4017-A920-B3C7C4DB3621");
inline constexpr _GUID VariableItemID = GuidOf("9BA597C5-4996-4622-B9BB-444431834D0D");

// Attributes with unique names. Functions return kNoAttributeErr if there is none of that name.
class LibraryItemAttributes {
public:
    [[nodiscard]] MgErr Get(const std::string& name, OrNull<VariantValue*> value, OrNull<bool*> persistent) const;
    [[nodiscard]] MgErr GetString(const std::string& name, std::string* text) const;
    [[nodiscard]] MgErr Set(const std::string& name, OrNull<const JqVariant*> value, bool persistent);
    [[nodiscard]] MgErr SetString(const std::string& name, const std::string& text, bool persistent);
    [[nodiscard]] MgErr SetInt32(const std::string& name, int32_t value, bool persistent);
    [[nodiscard]] MgErr Remove(const std::string& name);
    void Clear() { m_attributes.clear(); }
    int32_t Count() const { return int32_t(m_attributes.size()); }

private:
    struct Attribute {
        VariantValue value;
        bool persistent;
    };
    std::map<std::string, Attribute> m_attributes;
};

class LibraryItem {
public:
    // A folder gives its scope to all its items. Only folders can have kNoScope, which lets each of their items have
    // its own.
    enum Scope : int32_t { kNoScope = 0, kPublic = 1, kPrivate = 2, kProtected = 3, kCommunity = 4 };
    static constexpr QuadChar kType = MakeQuadChar("LBIT");

    LibraryItem(JQLibrary* library, const _GUID& guid) : m_library(library), m_guid(guid) {}
    virtual ~LibraryItem() = default;
    LibraryItem(const LibraryItem&) = delete;
    LibraryItem& operator=(const LibraryItem&) = delete;

    virtual QuadChar GetType() const = 0;
    bool Is(KindCode type) const { return GetType() == type; }
    virtual bool InheritsFrom(KindCode type) const { return type == kType; }
    virtual std::string GetSimpleName() const = 0;
    virtual bool IsContentsFolder() const { return false; }
    JQLibrary* OwningLibrary() const { return m_library; }
    LibraryFolder* Parent() const { return m_parent; }
    const _GUID& GetPersistentGUID() const { return m_guid; }
    LibraryItemAttributes& Attributes() { return m_attributes; }
    virtual MgErr LoadAttribute(const std::string& name, const JqVariant& value);

    // Removes the item from its folder and deletes it. With loadIfMissing, loads documents that must be in memory to be
    // removed.
    virtual MgErr Delete(bool loadIfMissing);

    // Returns kWrongStateErr if the folder's scope applies, and kMissingValueErr for kNoScope on an item that is no
    // folder.
    [[nodiscard]] virtual MgErr SetScope(Scope scope);
    Scope GetScope(OrNull<bool*> inherited = nullptr) const;  // *inherited: whether the folder's scope applies
    // Takes the scope of the folder. If the folder has none, an item without scope becomes public.
    virtual void ResetScope();

    // Clears everything that came from the library's file, before that is read again.
    virtual void StartAgain();

    // While a library is read again, items that are found in the file are marked.
    bool IsMarked() const { return m_isMarked; }
    void SetMarked(bool marked) { m_isMarked = marked; }

protected:
    bool TakesScopeOfFolder();  // returns whether the folder has a scope

private:
    friend LibraryFolder;

    JQLibrary* const m_library;
    LibraryFolder* m_parent = nullptr;
    LibraryItemAttributes m_attributes;
    bool m_isMarked = false;
    const _GUID m_guid;
    Scope m_scope = kNoScope;
};

// Named entries without a document that the linker could load.
class LibraryNonFileItem : public LibraryItem {
public:
    static constexpr QuadChar kType = kNonFileItem;

    LibraryNonFileItem(JQLibrary* library, const std::string& name, const _GUID& guid) : LibraryItem(library, guid), m_name(name) {}
    QuadChar GetType() const override { return kType; }
    bool InheritsFrom(KindCode type) const override { return type == kType || LibraryItem::InheritsFrom(type); }
    std::string GetSimpleName() const override { return m_name; }
    virtual MgErr Initialize(LoadState* load) { return kNoErr; }  // called after the attributes were read

private:
    const std::string m_name;
};

// Help texts and web links. InheritsFrom(kNonFileItem) is false for them.
template <QuadChar type> class LibraryTextItem final : public LibraryNonFileItem {
public:
    using LibraryNonFileItem::LibraryNonFileItem;
    QuadChar GetType() const override { return type; }
    bool InheritsFrom(QuadChar other) const override { return other == type || LibraryItem::InheritsFrom(other); }
};
using LibraryHelpItem = LibraryTextItem<kHelpItem>;
using LibraryHyperlinkItem = LibraryTextItem<kHyperlinkItem>;

// Returns the kind of item that a GUID in the library's file stands for. An unknown GUID stands for a plain file.
QuadChar LibItemTypeFromGUID(const _GUID& guid, OrNull<bool*> isKnown);
bool IsLibraryKindGUID(const _GUID& guid);  // for items that are libraries themselves

std::string TextOf(const JqVariant& value, MgErr* err);  // sets *err to kMismatchedTypeErr if the value is no text
[[nodiscard]] MgErr ReadBool(const JqVariant& value, bool* flag);  // *flag doesn't change after an error
