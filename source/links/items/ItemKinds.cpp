/*
 * Gathers the tables of reference kinds from the modules for items and registers them one after
 * the other, so that saved records of these kinds can be read.
 */
#include "links/items/ItemKinds.h"
#include "links/items/FileLinks.h"
#include "links/items/GenericLinks.h"
#include "links/items/LibraryDataLinks.h"
#include "links/items/NamedLinks.h"
#include "links/items/ScriptLinks.h"
#include "links/items/SymbolLinks.h"

void RegisterItemLinkRefKinds()
{
    for (const std::span<const LinkRefKind> kinds : {DroppedLinkRefKinds(), FileLinkRefKinds(), SymbolLinkRefKinds(), LibraryDataLinkRefKinds(),
                                                     NamedLinkRefKinds(), GenericLinkRefKinds(), ScriptLinkRefKinds()})
        RegisterLinkRefKinds(kinds);
}
