#include "loading/containers/PackedLibraryAccess.h"
#include "linker/graph/LinkObj.h"
#include "linker/graph/LinkTable.h"
#include "linker/LinkerImports.h"
#include "loading/containers/Containers.h"
#include "loading/containers/PackedLibraryFile.h"
#include "units/Gexon.h"

LinkObj* FindLoadedPackedLibrary(const std::string& library, OrNull<JQContext*> context)
{
    return LinkObjFindByName(QualifiedName(library), context, kPackedLibraryLinkObjType);
}

static LinkObj* LibraryAbove(LinkObj* library)
{
    return Component<IJQLibrary>::Get().LinkObjOf(library->GetContainingLibrary(LinkObj::kNearestLibrary));
}

static LinkObj* GetPackedLibraryOfKQ(const Gexon* unit)
{
    if (!unit->m_identity.IsInPackedLibrary())
        return nullptr;
    for (LinkObj* library = unit->m_library; library; library = LibraryAbove(library))
        if (library->IsJQLibp())
            return library;
    const QualifiedName& name = unit->m_identity.GetName();
    return name.GetNumParts() > 0 ? FindLoadedPackedLibrary(name.GetPart(0), unit->m_identity.GetContext()) : nullptr;
}

bool IsKQHiddenInPackedLibrary(const Gexon* unit)
{
    LinkObj* const library = GetPackedLibraryOfKQ(unit);
    const PackedLibraryFile* const file = library ? library->GetPackedFile() : nullptr;
    if (!file || !file->Container())
        return false;
    const bool isPrivateData = bool(unit->m_persistFlags2 & kKQClassPrivateData);  // private data is as visible as its class
    const LinkIdentity& named = isPrivateData && unit->m_library ? unit->m_library->Identity() : unit->m_identity;
    return !file->Container()->Exports(named.GetDelimitedName());
}

std::shared_ptr<const RenamedLibrary> FindRenamedLibraryAround(const LinkIdentity& member)
{
    if (!member.IsInPackedLibrary() || member.GetName().GetNumParts() < 1)
        return nullptr;
    if (LinkObj* const library = FindLoadedPackedLibrary(member.GetName().GetPart(0), member.GetContext())) {
        const PackedLibraryFile* const file = library->GetPackedFile();
        return file && file->Container() ? file->Container()->Renamed() : nullptr;
    }
    const PathRef file = member.GetPackedLibraryPath();
    return file.Depth() > 0 ? OpenPackedLibrary(file)->Renamed() : nullptr;
}
