/*
 * Adds one item kind to those of JQLibrary: its GUID gives kStatechartItemType, and that type
 * gives a JQStatechartKQItem. Anything else goes on to JQLibrary.
 */
#include "libraries/StatechartLibrary.h"
#include "libraries/project/ItemTypeNames.h"

QuadChar JQStatechartLinkObj::PersistentGUIDToLibItemType(const _GUID& guid) const
{
    return guid == ProjectJQStatechartKQItemID ? kStatechartItemType : JQLibrary::PersistentGUIDToLibItemType(guid);
}

std::unique_ptr<LibraryDocItem> JQStatechartLinkObj::NewSpecialDocItem(QuadChar type, const _GUID& guid, MgErr* err)
{
    // A statechart item leaves *err as it is.
    return type == kStatechartItemType ? std::make_unique<JQStatechartKQItem>(this, guid) : JQLibrary::NewSpecialDocItem(type, guid, err);
}
