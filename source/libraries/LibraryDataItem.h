// A named value with a version, stored in a library. Units refer to it through a link object of its own, which is an
// alias of the library.
#pragma once
#include "libraries/JQLibrary.h"

class LibraryDataItemLinkObj;

class LibraryDataItem final : public LibraryNonFileItem {
public:
    static constexpr QuadChar kType = kDataItem;

    using LibraryNonFileItem::LibraryNonFileItem;
    ~LibraryDataItem() override;
    QuadChar GetType() const override { return kType; }
    bool InheritsFrom(KindCode type) const override { return type == kType || LibraryNonFileItem::InheritsFrom(type); }
    MgErr LoadAttribute(const std::string& name, const JqVariant& value) override;
    void StartAgain() override;
    MgErr Initialize(LoadState* load) override;  // makes the link object, or postpones that until the library is complete
    [[nodiscard]] MgErr MakeLinkObj();

    const JqVariant* GetItemData() const { return m_data.Get(); }  // null if the item has no value
    const LibVersion& Version() const { return m_version; }
    LinkIdentity GetIdentity() const;  // throws JQExcept

private:
    friend LibraryDataItemLinkObj;

    VariantValue m_data;
    LibraryDataItemLinkObj* m_linkObj = nullptr;
    LibVersion m_version;
};

class LibraryDataItemLinkObj final : public AliasLinkObj {
public:
    static constexpr QuadChar kType = kLibraryDataLinkObjType;

    explicit LibraryDataItemLinkObj(LibraryDataItem* item);
    const JqVariant* GetItemData() const { return m_item ? m_item->GetItemData() : nullptr; }

    bool InheritsFrom(KindCode type) const override { return type == kType || AliasLinkObj::InheritsFrom(type); }
    QuadChar GetType() const override { return kType; }
    LinkObj* GetRealLinkObj() override { return m_library; }
    MgErr RealLinkObjNameChanging(const LinkIdentity& newIdentity, ReferAction action) override;
    MgErr TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state) override;

private:
    friend LibraryDataItem;
    ~LibraryDataItemLinkObj() override;

    LibraryDataItem* m_item;  // null while the item is being deleted
    JQLibrary* const m_library;
};

// Returns the item's link object, and loads the library if needed. Returns null after an error, with the reason in
// *err, and null with kNoErr if the library has no such item.
LinkObj* FindLibraryDataItemLinkObj(MgErr* err, const LinkIdentity& dataItem, LoadState* load);
