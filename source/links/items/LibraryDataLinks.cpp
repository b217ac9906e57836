/*
 * Binds a unit to a named variant of a library and keeps that variant's value with the reference.
 * KQToLibraryDataLinkRefUnFlatten reads a record, resolves its path against that of the referring
 * unit, and has FindOrCreateItemValueRef find or make the reference. LoadItem brings in the item,
 * and RefeeChanged takes over the value that ValueOf reads from it. Values are cloned, which can
 * throw; RefeeChanged turns that into an error code.
 */
#include "links/items/LibraryDataLinks.h"
#include "linker/LinkerImports.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JqVariantInterface.h"

// -- Values

VariantValue::VariantValue(OrNull<const JqVariant*> source)
{
    MgErr err = kNoErr;
    m_variant = CloneJqVariant(source, &err);
    OrThrow(err);
}

bool VariantValue::operator==(const VariantValue& other) const { return JqVariantCompare(Get(), other.Get()) == 0; }

// -- References

VariantValue KQToLibraryDataLinkRef::ValueOf(OrNull<const LinkObj*> item) const
{
    return VariantValue(Component<IJQLibrary>::Get().GetItemData(item));
}

MgErr KQToLibraryDataLinkRef::LoadItem(LoadState* load)
{
    MgErr err = kNoErr;
    (void)Component<IJQLibrary>::Get().FindLibraryDataItemLinkObj(&err, Identity(), load);
    return err;
}

LinkIdentity KQToLibraryDataLinkRef::GetRealLinkObjIdentity() const
{
    QualifiedName library = Identity().GetName();
    // An item named "Lib:Sub:Item" gives "Lib:Sub". An empty name has no last part to remove and
    // stays as it is.
    if (library.GetNumParts())
        library.RemovePart(library.GetNumParts() - 1);
    return LinkIdentity::LinkIdentityRenamed(Identity(), library);
}

MgErr KQToLibraryDataLinkRef::RefeeChanged()
{
    const MgErr err = GetRefee() ? CodeOf([&] { SetValue(ValueOf(GetRefee())); }) : kNoErr;
    // The base class is told even if the value couldn't be copied. The first error is the one that
    // the caller gets.
    const MgErr markErr = ItemValueLinkRef::RefeeChanged();
    return err ? err : markErr;
}

// -- Records

namespace {
struct LibraryDataLinkRefSaveInfo final : ItemValueSaveInfo<VariantValue> {
    using ItemValueSaveInfo::ItemValueSaveInfo;
    MgErr UnFlatten(JQDataReader* reader, const LinkIdentity& refer) override
    {
        if (const MgErr err = BasicLinkSaveInfo::UnFlatten(reader, refer))
            return err;
        linkageName = ReadSavedText(reader);
        JqVariant* value = nullptr;
        reader->ReadData(GetJqVariantTD(), &value, 1);
        // The unique_ptr takes over the variant, so it is freed with the record if a later read
        // fails.
        info.value = VariantValue(std::unique_ptr<JqVariant>(value));
        info.defined = reader->ReadBool() == 1;
        return reader->GetError();
    }
};
}  // namespace

static MgErr KQToLibraryDataLinkRefUnFlatten(JQDataReader* reader, LinkObj* refer, LoadState* load)
{
    LibraryDataLinkRefSaveInfo saved(KQToLibraryDataLinkRef::kType);
    MgErr err = saved.UnFlatten(reader, refer->Identity());
    if (!err)
        err = ResolveRelativeLinkPath(&saved.path, refer->GetPath(), false);
    if (err)
        return err;
    const LinkIdentity item = LinkIdentity::LinkIdentityOrEmptyPath(saved.name, refer->Identity().GetContext(), &saved.path);
    return FindOrCreateItemValueRef<KQToLibraryDataLinkRef>(refer, item, saved, load);
}

std::span<const LinkRefKind> LibraryDataLinkRefKinds()
{
    static constexpr LinkRefKind kKinds[] = {{KQToLibraryDataLinkRef::kType, OnlyFor<kAnyKQLinkObjType, KQToLibraryDataLinkRefUnFlatten>}};
    return kKinds;
}
