#include "loading/containers/PackedLibraryPaths.h"
#include "core/JQExcept.h"
#include "loading/containers/Containers.h"
#include "loading/containers/PackedContainer.h"
#include "text/strings/StringUtils.h"

bool IsJQLibpFileName(const std::string& name) { return StdStringEqualNoCase(PathRef::GetExtension(name), "jqlibp"); }

MgErr JQLibpDivideJQLibpPath(const PathRef& path, OrNull<PathRef*> libraryOut, OrNull<PathRef*> insideOut)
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

MgErr JQLibpFixIdentityName(LinkIdentity* identityInOut)
{
    if (!identityInOut->IsInPackedLibrary() || !identityInOut->GetPath())
        return kNoErr;
    return CodeOf([&]() -> MgErr {
        PathRef library;
        QualifiedName name = identityInOut->GetName();
        if (!JQLibpDivideJQLibpPath(*identityInOut->GetRawPath(), &library, nullptr)) {
            name.RemovePart(0);
            OrThrow(name.InsertPart(library.Name(), 0));
        }
        return identityInOut->SetName(name);
    });
}

MgErr JQLibpFindQualifiedName(const PathRef& library, const QualifiedName& name, PathRef* out)
{
    if (library.Depth() < 1 || name.GetNumParts() < 1)
        return kArgErr;
    return CodeOf([&] {
        std::string wanted;
        OrThrow(name.ToString(wanted));
        const PathRef inside = OpenPackedLibrary(library)->PathOfItem(wanted);
        if (!inside.IsValid())
            return kNotFoundErr;
        *out = library;
        out->Append(inside);
        return kNoErr;
    });
}
