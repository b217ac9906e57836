// What a library lists: a tree of folders, documents (units, files, nested libraries: things that the linker loads) and
// named entries. Every item has a kind, by a GUID, an access scope and named attributes from the library's file. A folder
// owns what it holds, the library its contents folder. Main thread.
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

// Names are unique. kNoAttributeErr: there is none of that name.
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
    // kNoScope: only folders, which then leave what they hold alone; others give it their own.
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

    // Leaves its folder and ends. What has to be loaded to be let go is loaded first.
    virtual MgErr Delete(bool loadIfMissing);

    // kWrongStateErr: the folder decides. kMissingValueErr.
    [[nodiscard]] virtual MgErr SetScope(Scope scope);  // kNoScope: folders only
    Scope GetScope(OrNull<bool*> inherited = nullptr) const;  // inherited: from the folder
    virtual void ResetScope();                        // takes that of its folder, else public unless it has one

    // Forgets what the library's file said of it; the next reading says it anew.
    virtual void StartAgain();

    // Marked items were found again while their library was read again.
    bool IsMarked() const { return m_isMarked; }
    void SetMarked(bool marked) { m_isMarked = marked; }

protected:
    bool TakesScopeOfFolder();  // true: it did

private:
    friend LibraryFolder;

    JQLibrary* const m_library;
    LibraryFolder* m_parent = nullptr;
    LibraryItemAttributes m_attributes;
    bool m_isMarked = false;
    const _GUID m_guid;
    Scope m_scope = kNoScope;
};

// Entries that stand for nothing which the linker loads.
class LibraryNonFileItem : public LibraryItem {
public:
    static constexpr QuadChar kType = kNonFileItem;

    LibraryNonFileItem(JQLibrary* library, const std::string& name, const _GUID& guid) : LibraryItem(library, guid), m_name(name) {}
    QuadChar GetType() const override { return kType; }
    bool InheritsFrom(KindCode type) const override { return type == kType || LibraryItem::InheritsFrom(type); }
    std::string GetSimpleName() const override { return m_name; }
    virtual MgErr Initialize(LoadState* load) { return kNoErr; }  // once its attributes are there

private:
    const std::string m_name;
};

// Help texts and links to the web. They share no kind with the others.
template <QuadChar type> class LibraryTextItem final : public LibraryNonFileItem {
public:
    using LibraryNonFileItem::LibraryNonFileItem;
    QuadChar GetType() const override { return type; }
    bool InheritsFrom(QuadChar other) const override { return other == type || LibraryItem::InheritsFrom(other); }
};
using LibraryHelpItem = LibraryTextItem<kHelpItem>;
using LibraryHyperlinkItem = LibraryTextItem<kHyperlinkItem>;

// The kind of item that a GUID in the library's file means; isKnown may be null. Any other GUID means a plain file.
QuadChar LibItemTypeFromGUID(const _GUID& guid, OrNull<bool*> isKnown);
bool IsLibraryKindGUID(const _GUID& guid);  // of the items that are libraries themselves

std::string TextOf(const JqVariant& value, MgErr* err);  // kMismatchedTypeErr: it is no text
[[nodiscard]] MgErr ReadBool(const JqVariant& value, bool* flag);  // after an error the flag is as it was
