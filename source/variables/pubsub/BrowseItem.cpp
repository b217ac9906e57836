/*
 * Frees an item's buffers by its field flags, not its pointers; the flags stay set, so an item
 * must be freed only once.
 */
#include "hyx/Memory.h"
#include "variables/pubsub/BrowseCache.h"

namespace fq::variable {

void FreeBrowseItem(KavloBrowseItem* item)
{
    if (item->fields & KavloBrowseItem::kName)
        hyx::FreeArray(item->name);
    if (item->fields & KavloBrowseItem::kText24)
        hyx::FreeArray(item->text24);
    if (item->fields & KavloBrowseItem::kText56)
        hyx::FreeArray(item->text56);
    if (item->fields & KavloBrowseItem::kTypeData)
        hyx::Free(item->typeData);
}

}  // namespace fq::variable
