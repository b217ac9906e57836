// Data items of libraries: named variants. A unit that uses one is marked if the item's value differs from the one that
// the unit was compiled for.
#pragma once
#include "links/items/ItemValueLinkRef.h"
#include "types/core/variants/JqVariant.h"

// A variant that is copied with its contents. Copying throws JQExcept if there is no memory.
class VariantValue {
public:
    VariantValue() = default;  // the empty variant
    explicit VariantValue(OrNull<const JqVariant*> source);
    explicit VariantValue(std::unique_ptr<JqVariant> variant) : m_variant(std::move(variant)) {}
    VariantValue(const VariantValue& other) : VariantValue(other.Get()) {}
    VariantValue(VariantValue&&) = default;
    VariantValue& operator=(VariantValue other)
    {
        m_variant.swap(other.m_variant);
        return *this;
    }
    const JqVariant* Get() const { return m_variant.get(); }
    bool operator==(const VariantValue& other) const;

private:
    std::unique_ptr<JqVariant> m_variant;
};

using LibraryDataLinkRefInfo = ItemValueInfo<VariantValue>;

class KQToLibraryDataLinkRef final : public ItemValueLinkRef<VariantValue, kLibraryDataRef, kLibraryDataLinkObjType> {
public:
    using ItemValueLinkRef::ItemValueLinkRef;
    LinkIdentity GetRealLinkObjIdentity() const override;  // identity of the library that holds the item
    bool IsDependencyForDownload() const override { return true; }
    MgErr RefeeChanged() override;

protected:
    VariantValue ValueOf(OrNull<const LinkObj*> item) const override;
    MgErr LoadItem(LoadState* load) override;
};

std::span<const LinkRefKind> LibraryDataLinkRefKinds();
