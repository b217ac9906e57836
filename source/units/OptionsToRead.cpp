#include "units/OptionsToRead.h"
#include "components/IJQArchive.h"
#include "linker/graph/LinkIdentity.h"

JQDataOptions OptionsToRead(const LinkIdentity& unit, uint32_t version, OrNull<TMTypeList*> types)
{
    JQDataOptions options(types, unit.GetContext(), version);
    options.renamed = Component<IJQArchive>::Get().FindRenamedLibraryAround(unit);
    return options;
}
