#include "loading/containers/PackedLibraryAccess.h"
#include "core/JQExcept.h"
#include "files/paths/PathFunctions.h"
#include "linker/graph/LinkObj.h"
#include "linker/graph/LinkTable.h"
#include "linker/LinkerImports.h"
#include "loading/containers/PackedLibraryPaths.h"
#include "units/Gexon.h"
#include <utility>

// -- Loaded libraries

LinkObj* FindLoadedPackedLibrary(const std::string& library, JQContext* context)
{
    const PathRef nowhere(PathRef::kNull);
    return LinkObjFindByName(LinkIdentity(QualifiedName(library), context, &nowhere), MakeQuadChar("LIBP"));
}

LinkObj* IsIdentityInPackedLibrary(const LinkIdentity& identity)
{
    return identity.IsInPackedLibrary() && identity.GetName().GetNumParts() > 0
               ? FindLoadedPackedLibrary(identity.GetName().GetPart(0), identity.GetContext())
               : nullptr;
}

static LinkObj* LibraryAbove(LinkObj* library)
{
    return Component<IJQLibrary>::Get().LinkObjOf(library->GetContainingLibrary(LinkObj::kNearestLibrary));
}

LinkObj* GetPackedLibraryOfKQ(const Gexon* unit)
{
    if (!unit || !unit->m_identity.IsInPackedLibrary())
        return nullptr;
    for (LinkObj* library = unit->m_library; library; library = LibraryAbove(library))
        if (library->IsJQLibp())
            return library;
    return IsIdentityInPackedLibrary(unit->m_identity);
}

bool IsKQHiddenInPackedLibrary(const Gexon* unit)
{
    LinkObj* const library = GetPackedLibraryOfKQ(unit);
    const PackedLibraryFile* const file = library ? library->GetPackedFile() : nullptr;
    if (!file)
        return false;
    const bool isPrivateData = bool(unit->m_persistFlags2 & kKQClassPrivateData);  // which is as visible as its class
    const LinkIdentity& named = isPrivateData && unit->m_library ? unit->m_library->Identity() : unit->m_identity;
    return !file->ExportedNames().contains(named.GetDelimitedName());
}

// -- Files

namespace {

struct Place {
    PathRef library, inside;
    std::string entry;
};

MgErr FindPlace(const PathRef& path, Place* place)
{
    if (!FIsAbsPath(&path))
        return kArgErr;
    const MgErr err = JQLibpDivideJQLibpPath(path, &place->library, &place->inside);
    return err || place->inside.Depth() == 0 ? err : place->inside.ToStringCore(&place->entry, PathRef::kStringPlatformIndependent);
}

PackedLibraryFile* LoadedFile(LinkObj* library) { return library ? library->GetPackedFile() : nullptr; }

// The zip of a library, opened here unless the library is loaded.
class LibraryZip {
public:
    ~LibraryZip() { (void)Close(); }

    [[nodiscard]] MgErr Open(const PathRef& library, PackedLibraryFile* loaded)
    {
        if (loaded) {
            m_zip = &loaded->Container();
            return kNoErr;
        }
        m_zip = &m_own;
        const MgErr err = JQLibpOpenResFile(library, &m_refnum);
        return err ? err : m_own.OpenZipResource(m_refnum);
    }
    MgErr Close()
    {
        (void)m_own.CloseZip();
        const int32_t refnum = std::exchange(m_refnum, 0);
        return refnum ? RCloseFile(refnum) : kNoErr;
    }
    Zip& operator*() const { return *m_zip; }

private:
    Zip m_own;
    Zip* m_zip = nullptr;
    int32_t m_refnum = 0;
};

// Asks for the file at its path, then, if it isn't there, where the library says that the item of that name lies.
template <class Ask> MgErr AskByPathThenName(Zip& zip, const Place& place, const std::string* qualifiedName, Ask ask)
{
    const MgErr err = ask(place.inside);
    QualifiedNameMap names;
    if (err != kNotFoundErr || !qualifiedName || ReadQualifiedNameMap(zip, place.library.Name(), &names))
        return err;
    const auto found = names.find(*qualifiedName);
    return found == names.end() ? err : ask(PathRef(found->second, PathRef::kStringPlatformIndependent));
}

MgErr OpenFile(const PathRef& path, JQContext* context, const std::string* qualifiedName, ConstPath destination, bool asBytes, ContainedData* out)
{
    *out = {};
    return CodeOf([&]() -> MgErr {
        Place place;
        if (const MgErr err = FindPlace(path, &place))
            return err;
        LinkObj* const loaded = FindLoadedPackedLibrary(place.library.Name(), context);
        if (loaded && !loaded->Identity().GetRawPath()->IsEqual(place.library, kIgnoreCase))
            return kNotFoundErr;
        LibraryZip zip;
        if (const MgErr err = zip.Open(place.library, LoadedFile(loaded)))
            return err;
        MgErr err = kNoErr;
        if (place.inside.Depth() > 0)
            err = AskByPathThenName(*zip, place, qualifiedName,
                                    [&](const PathRef& inside) { return ExtractFromOpenZip(*zip, inside, destination, asBytes, out); });
        const MgErr closeErr = zip.Close();
        return err ? err : closeErr;
    });
}

// The description stands for the library as a whole.
MgErr InfoOfLibrary(const PathRef& library, CFInfoRec* info)
{
    FileInfoRec file;
    if (const MgErr err = FGetInfo(&library, &file))
        return err;
    PackedLibraryFile::Record{file.type, file.creator, file.created, file.modified}.CopyTo(info);
    return kNoErr;
}

MgErr GetInfo(const PathRef& path, JQContext* context, const std::string* qualifiedName, CFInfoRec* info)
{
    if (!FIsAbsPath(&path))
        return kArgErr;
    if (!info)
        return kNoErr;
    return CodeOf([&]() -> MgErr {
        Place place;
        if (const MgErr err = FindPlace(path, &place))
            return err;
        PackedLibraryFile* const loaded = context ? LoadedFile(FindLoadedPackedLibrary(place.library.Name(), context)) : nullptr;
        const PackedLibraryFile::Record* const known = loaded ? loaded->FindFileRecord(place.entry, qualifiedName) : nullptr;
        if (known) {
            known->CopyTo(info);
            return kNoErr;
        }
        if (place.inside.Name() == kEmbeddedDescription)
            return InfoOfLibrary(place.library, info);
        LibraryZip zip;
        if (const MgErr err = zip.Open(place.library, loaded))
            return err;
        return AskByPathThenName(*zip, place, qualifiedName, [&](const PathRef& inside) { return ZipGetInfoInOpenZip(*zip, inside, info); });
    });
}

}  // namespace

MgErr FileInJQLibp(const PathRef& path)
{
    CFInfoRec info;
    return CodeOf([&]() -> MgErr {
        Place place;
        if (const MgErr err = FindPlace(path, &place))
            return err;
        LibraryZip zip;
        if (const MgErr err = zip.Open(place.library, nullptr))
            return err;
        const MgErr err = FileInOpenZip(*zip, place.inside);
        const bool mayLieDeeper = place.entry.find(".jqsc") != std::string::npos;  // in a resource file of the library
        return err && mayLieDeeper ? ZipGetInfoInOpenZip(*zip, place.inside, &info) : err;
    });
}

MgErr ROpenFileUseContainer(const PathRef& path, JQContext* context, ConstPath destination, bool asBytes, ContainedData* out)
{
    return OpenFile(path, context, nullptr, destination, asBytes, out);
}

MgErr ROpenFileUseContainerForIdentity(const LinkIdentity& identity, ConstPath destination, bool asBytes, ContainedData* out)
{
    return OpenFile(*identity.GetRawPath(), identity.GetContext(), &identity.GetDelimitedName(), destination, asBytes, out);
}

MgErr JQLibpGetFileInfo(const PathRef& path, CFInfoRec* info, JQContext* context) { return GetInfo(path, context, nullptr, info); }

MgErr JQLibpGetFileInfoForIdentity(const LinkIdentity& identity, CFInfoRec* info)
{
    return GetInfo(*identity.GetRawPath(), identity.GetContext(), &identity.GetDelimitedName(), info);
}
