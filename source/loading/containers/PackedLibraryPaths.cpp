#include "loading/containers/PackedLibraryPaths.h"
#include "core/JQExcept.h"
#include "loading/containers/PackedLibraryFile.h"
#include "text/strings/StringUtils.h"

bool IsJQLibpFileName(const std::string& name) { return StdStringEqualNoCase(PathRef::GetExtension(name), "jqlibp"); }

bool JQLibpPathInJQLibp(const PathRef& path)
{
    if (!path.IsValid())
        return false;
    for (PathRef folder = path.Parent(); folder.Depth() > 0; folder = folder.Parent())
        if (IsJQLibpPath(folder)) {
            if (folder.IsFile())
                return true;
            if (folder.IsDirectory())
                return false;
        }
    return false;
}

MgErr JQLibpEmbeddedDescriptionPath(PathRef* path)
{
    return IsJQLibpPath(*path) ? path->TryAppend(kEmbeddedDescription) : kArgErr;
}

MgErr JQLibpDivideJQLibpPath(const PathRef& path, PathRef* libraryOut, PathRef* insideOut)
{
    if (!path.IsValid())
        return kArgErr;
    return CodeOf([&]() -> MgErr {
        PathRef library = path;
        while (library.Depth() > 0 && !IsJQLibpPath(library))
            library = library.Parent();
        const bool found = library.Depth() > 0;
        const PathRef nowhere(PathRef::kNull);
        const PathRef inside = found && insideOut ? library.GetRelativePathFromThisToThat(path, kExactCase) : nowhere;
        if (libraryOut)
            *libraryOut = found ? library : nowhere;
        if (insideOut)
            *insideOut = inside;
        return found ? kNoErr : kArgErr;
    });
}

MgErr JQLibpFixIdentityName(LinkIdentity* identity)
{
    if (!identity->IsInPackedLibrary() || !identity->GetPath())
        return kNoErr;
    return CodeOf([&]() -> MgErr {
        PathRef library;
        QualifiedName name = identity->GetName();
        if (!JQLibpDivideJQLibpPath(*identity->GetRawPath(), &library, nullptr)) {
            name.RemovePart(0);
            OrThrow(name.InsertPart(library.Name(), 0));
        }
        return identity->SetName(name);
    });
}

MgErr JQLibpFindQualifiedName(const PathRef& library, const QualifiedName& name, Path* out)
{
    if (library.Depth() < 1 || name.GetNumParts() < 1)
        return kArgErr;
    return CodeOf([&]() -> MgErr {
        std::vector<ZipEntry> entries;
        if (const MgErr err = JQLibpListEntries(library, &entries))
            return err;
        if (!StdStringEqualNoCase(library.Name(), name.GetPart(0)))
            return kNotFoundErr;
        QualifiedName inner = name;
        inner.RemovePart(0);
        std::string wanted;
        OrThrow(inner.ToString(wanted));
        wanted.insert(0, 1, ':');
        for (const ZipEntry& entry : entries)
            if (StdStringEqualNoCase(entry.comment, wanted)) {
                PathRef found = library;
                found.Append(PathRef(entry.name, PathRef::kStringPlatformIndependent));
                return found.CopyToPath(out);
            }
        return kNotFoundErr;
    });
}
