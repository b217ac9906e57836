#include "linker/items/ItemKinds.h"
#include "linker/items/FileLinks.h"
#include "linker/items/GenericLinks.h"
#include "linker/items/LibraryDataLinks.h"
#include "linker/items/NamedLinks.h"
#include "linker/items/ScriptLinks.h"
#include "linker/items/SymbolLinks.h"

void RegisterItemLinkRefKinds()
{
    for (const std::span<const LinkRefKind> kinds : {DroppedLinkRefKinds(), FileLinkRefKinds(), SymbolLinkRefKinds(), LibraryDataLinkRefKinds(),
                                                     NamedLinkRefKinds(), GenericLinkRefKinds(), ScriptLinkRefKinds()})
        RegisterLinkRefKinds(kinds);
}
