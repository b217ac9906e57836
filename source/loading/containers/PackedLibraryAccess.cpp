#include "loading/containers/PackedLibraryAccess.h"
#include "core/JQExcept.h"
#include "files/resources/ResFile.h"
#include "files/resources/ResourceBytes.h"
#include "linker/graph/LinkObj.h"
#include "linker/graph/LinkTable.h"
#include "linker/LinkerImports.h"
#include "loading/containers/Containers.h"
#include "loading/containers/PackedLibraryFile.h"
#include "loading/TypeListResources.h"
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

// Returns null if the unit is in no packed library. Throws the error from opening the library.
static std::shared_ptr<PackedContainer> FindPackedLibraryAround(const LinkIdentity& member)
{
    if (!member.IsInPackedLibrary() || member.GetName().GetNumParts() < 1)
        return nullptr;
    if (LinkObj* const library = FindLoadedPackedLibrary(member.GetName().GetPart(0), member.GetContext())) {
        const PackedLibraryFile* const file = library->GetPackedFile();
        return file ? file->Container() : nullptr;
    }
    const PathRef file = member.GetPackedLibraryPath();
    return file.Depth() > 0 ? OpenPackedLibrary(file) : nullptr;
}

std::shared_ptr<const RenamedLibrary> FindRenamedLibraryAround(const LinkIdentity& member)
{
    const std::shared_ptr<PackedContainer> library = FindPackedLibraryAround(member);
    return library ? library->Renamed() : nullptr;
}

static void AddTypes(const LinkIdentity& member, int32_t memberFile)
{
    const std::shared_ptr<PackedContainer> library = FindPackedLibraryAround(member);
    if (!library)
        return;
    const ResourceBytes types(library->Refnum(), kPackedLibraryData, kSharedTypes);
    if (!types.Error() && types.Size())
        OrThrow(RGetResFile(memberFile)->RAddPtr(types.Data(), int32_t(types.Size()), kSrcTypesResource, 0, nullptr));
}

MgErr AddSharedTypes(const LinkIdentity& unit, UHandle* fileInOut)
{
    int32_t file = 0;
    Bool32 hasTypes = 0;
    if (!unit.IsInPackedLibrary() || ROpenMemFile(*fileInOut, kFMReadWrite, &file, nullptr, nullptr))
        return kNoErr;
    RExists(file, kSrcTypesResource, 0, &hasTypes);
    if (!hasTypes)
        (void)CodeOf([&] { AddTypes(unit, file); });  // without the library the file remains as it is
    const MgErr err = RGetResFile(file)->RGetMemFileHandle(fileInOut);
    RCloseFile(file);
    return err;
}
