/*
 * Stores a data item's value and version and makes the link object by which units refer to it.
 * After the attributes are read, Initialize makes that object at once or queues the item until its
 * library is complete. Item and link object point to each other, and whichever goes first clears
 * the other's pointer. A search by name loads the library first, since the link object exists only
 * once its library has been read.
 */
#include "libraries/LibraryDataItem.h"
#include "core/JQExcept.h"
#include "libraries/LibraryLoader.h"
#include "libraries/LibraryRefs.h"
#include "libraries/project/ProjectInterfaces.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"
#include "types/core/variants/JqVariantInterface.h"
#include <utility>

LibraryDataItem::~LibraryDataItem()
{
    // The item may still be queued, and the library would then call MakeLinkObj on a deleted item.
    OwningLibrary()->ForgetPendingDataItem(this);
    // Both pointers are cleared before the removal, so the link object's destructor doesn't reach
    // back into an item that is half destroyed.
    if (LibraryDataItemLinkObj* const object = std::exchange(m_linkObj, nullptr)) {
        object->m_item = nullptr;
        (void)object->RemoveNoRecurse();
    }
}

MgErr LibraryDataItem::LoadAttribute(const std::string& name, const JqVariant& value)
{
    if (name == kLibDataItemDataKey)
        return CodeOf([&] {
            // The old value goes first, so a failure while copying leaves the item without a value
            // instead of with an outdated one.
            m_data = VariantValue();
            JqVariant* nested = nullptr;
            // A nonzero result means that no nested variant was obtained, and the value itself is
            // kept. Otherwise one layer of wrapping is taken off.
            m_data = VariantValue(JqVariantGetDataPtrAsJqVariant(&value, &nested) ? &value : nested);
        });
    if (name != kLibDataVersionKey)
        return LibraryNonFileItem::LoadAttribute(name, value);
    MgErr err = kNoErr;
    const std::string text = TextOf(value, &err);
    // A text that can't be read leaves the version as it was. "2.1" gives 2.1.0.0.
    if (!err)
        m_version = ReadLibVersion(text);
    return err;
}

// Clears what the file supplies, so an attribute that is absent in the new file doesn't keep its
// old value. The link object stays, because units may refer to it.
void LibraryDataItem::StartAgain()
{
    LibraryNonFileItem::StartAgain();
    m_data = VariantValue();
    m_version = {};
}

MgErr LibraryDataItem::Initialize(LoadState*)
{
    // While the library is incomplete the item only queues itself, and CompleteCreationHead makes
    // the link object later.
    if (!OwningLibrary()->HasFlags(kObjIncomplete))
        return MakeLinkObj();
    OwningLibrary()->AddPendingDataItem(this);
    return kNoErr;
}

LinkIdentity LibraryDataItem::GetIdentity() const
{
    const LinkIdentity& library = OwningLibrary()->Identity();
    return LinkIdentity::LinkIdentityRenamed(library, NameInLibrary(library.GetName(), GetSimpleName()));
}

MgErr LibraryDataItem::MakeLinkObj()
{
    return CodeOf([&] {
        ScopedLoadState load(OwningLibrary()->Identity(), LoadStateFlags::kNone, true, 0, gLoadState);
        auto* const object = new LibraryDataItemLinkObj(this);
        const MgErr err = LinkObj::CompleteCreation(object, load.Get());
        // m_linkObj is set only after success, so the item never points to an object whose
        // completion failed.
        if (err)
            (void)object->RemoveNoRecurse();
        else
            m_linkObj = object;
        return err;
    });
}

// -- The link object

LibraryDataItemLinkObj::LibraryDataItemLinkObj(LibraryDataItem* item) : AliasLinkObj(item->GetIdentity()), m_item(item), m_library(item->OwningLibrary())
{
    (void)m_library->InsertAlias(this);
}

LibraryDataItemLinkObj::~LibraryDataItemLinkObj()
{
    // The comparison matters for an object that failed to complete: the item doesn't point to it,
    // and its pointer must be left alone.
    if (m_item && m_item->m_linkObj == this)
        m_item->m_linkObj = nullptr;
    (void)m_library->RemoveAlias(this);
}

MgErr LibraryDataItemLinkObj::RealLinkObjNameChanging(const LinkIdentity& newIdentity, ReferAction action)
{
    const MgErr err = AliasLinkObj::RealLinkObjNameChanging(newIdentity, action);
    return err ? err : CodeOf([&] {
        // Keeps the item's own last name part and puts the library's new name before it: item Gain
        // of library Old becomes item Gain of library New.
        return UpdateName(LinkIdentity::LinkIdentityRenamed(newIdentity, NameInLibrary(newIdentity.GetName(), Identity().FileName())), action);
    });
}

// Tells bad news to the item's refers last, and good news to them first.
MgErr LibraryDataItemLinkObj::TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state)
{
    const MgErr err = state == kLinkObjBad ? AliasLinkObj::TellRefersThatSubObjStateChanged(subObj, state) : TellRefersThroughRefdBy(subObj, state);
    // An error in the first round ends the call, and the second group isn't told.
    if (err)
        return err;
    return state == kLinkObjBad ? TellRefersThroughRefdBy(subObj, state) : AliasLinkObj::TellRefersThatSubObjStateChanged(subObj, state);
}

LinkObj* FindLibraryDataItemLinkObj(MgErr* err, const LinkIdentity& dataItem, LoadState* load)
{
    LinkObj* found = nullptr;
    const MgErr findErr = CodeOf([&] {
        QualifiedName name = dataItem.GetName();
        // Without its last part the item's name is that of its library: Outer, Gain becomes Outer.
        name.RemovePart(name.GetNumParts() - 1);
        LinkObj* const library = LoadLibraryForRef(err, LinkIdentity::LinkIdentityRenamed(dataItem, name), load);
        found = library ? LinkObjFindByName(dataItem, LibraryDataItemLinkObj::kType) : nullptr;
        if (library && !found)
            (void)library->Purge(0, 1);  // frees the library unless another object needs it
    });
    // Replaces the reason only if something was thrown. Otherwise *err keeps what loading the
    // library reported.
    if (findErr)
        *err = findErr;
    return found;
}
