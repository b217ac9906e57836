#include "loading/containers/Containers.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/paths/PathFunctions.h"
#include "loading/containers/ArchiveData.h"
#include "loading/containers/ArchiveFiles.h"
#include "loading/containers/BoundApp.h"
#include "loading/containers/PackedLibraryAccess.h"
#include "loading/containers/PackedLibraryPaths.h"

static int32_t ExistenceOf(const CFInfoRec& info) { return info.type == kFolderType ? kFolderThere : kFileThere; }

template <class T> static void Store(T* out, T value)
{
    if (out)
        *out = value;
}

// -- By path

int32_t FExistsUseContainer(const PathRef& path, QuadChar* kind, JQContext* context)
{
    if (const int32_t onDisk = FExists(&path))
        return onDisk;
    const QuadChar wanted = kind ? *kind : 0;
    const auto inKind = [kind](QuadChar found, int32_t existence) {
        Store(kind, found);
        return existence;
    };
    CFInfoRec info;
    if (wanted != kInArchive && wanted != kInZip) {
        const bool isPacked = JQLibpPathInJQLibp(path);
        if (isPacked && !JQLibpGetFileInfo(path, &info, context))
            return inKind(kInPackedLibrary, ExistenceOf(info));
        if (!isPacked && wanted == kInPackedLibrary)
            return kNothingThere;
    }
    if (wanted != kInArchive && !ZipGetInfoForPath(path, &info, nullptr))
        return inKind(kInZip, ExistenceOf(info));
    if (wanted == kInZip)
        return kNothingThere;
    const int32_t inArchive = FExistsUseArc(path);
    return inArchive ? inKind(kInArchive, inArchive) : kNothingThere;
}

MgErr FileInContainer(const PathRef& path, QuadChar* type)
{
    Store(type, QuadChar(0));
    uint8_t name[256];
    if (path.Depth() < 1)
        return kNotFoundErr;
    const PathRef folder = path.Parent();
    if (FExists(&folder) == kFileThere && !IsZipExtension(folder.Name()) && !IsJQLibpPath(folder)) {
        const MgErr err = FNamePtr(&path, name);
        return err ? err : FileInArchive(folder, name, type);
    }
    if (JQLibpPathInJQLibp(path)) {
        if (!type)
            return FileInJQLibp(path);
        CFInfoRec info;
        const MgErr err = JQLibpGetFileInfo(path, &info, nullptr);
        *type = err ? 0 : info.type;
        return err;
    }
    const MgErr err = FileInZip(path);
    return err || !type ? err : CodeOf([&] { *type = PathRef::GetTypeFromExtension(path.Name()); });
}

bool IdentityIsInContainer(const LinkIdentity& identity)
{
    const int32_t state = identity.GetFileState();
    return state == kFileInContainer || state == kFileInZip || state == kFileInPackedLibrary;
}

MgErr ContainerGetInfoForIdentity(const LinkIdentity& identity, CFInfoRec* info, int32_t* readOnly)
{
    if (!IdentityIsInContainer(identity))
        return kNotFoundErr;
    if (identity.IsInContainerFile())
        return ArcGetInfo(*identity.GetRawPath(), info, readOnly);
    if (identity.IsInPackedLibrary()) {
        Store(readOnly, 1);  // nobody writes into one
        return JQLibpGetFileInfoForIdentity(identity, info);
    }
    return ZipGetInfoForPath(*identity.GetRawPath(), info, readOnly);
}

static MgErr StoreReadOnly(const PathRef& container, int32_t* readOnly)
{
    uint32_t date = 0;
    return readOnly ? FGetModDate(&container, nullptr, &date, readOnly) : kNoErr;
}

MgErr ZipGetInfoForPath(const PathRef& path, CFInfoRec* info, int32_t* readOnly)
{
    if (!info || !FIsAbsPath(&path))
        return kArgErr;
    return CodeOf([&]() -> MgErr {
        if (ZipPathInZip(path)) {
            PathRef file, inside;
            DivideZipPath(path, &file, &inside);
            Zip zip;
            MgErr err = zip.OpenZipFile(file, kFMReadOnly);
            if (!err)
                err = ZipGetInfoInOpenZip(zip, inside, info);
            return err ? err : StoreReadOnly(file, readOnly);
        }
        const BoundApp* const app = GetBoundApp();
        if (!app || !path.IsWithin(app->path, kIgnoreCase))
            return kNotFoundErr;
        const MgErr err = ZipGetInfoInResFile(app->refnum, app->path.GetRelativePathFromThisToThat(path, kIgnoreCase), info);
        return err ? err : StoreReadOnly(app->path, readOnly);
    });
}

MgErr ContainerExtractFile(QuadChar kind, const PathRef& path, JQContext* context, ConstPath destination, ContainedData* out)
{
    *out = {};
    switch (kind) {
    case kInArchive: return ArchiveExtractFile(path, destination, &out->refnum, nullptr);
    case kInZip: return OpenFileInZip(path, destination, false, out);
    case kInPackedLibrary: return ROpenFileUseContainer(path, context, destination, false, out);
    default: return kNotFoundErr;
    }
}

static MgErr ReadFromArchive(const PathRef& path, UHandle* contents)
{
    uint8_t name[256];
    int32_t archive = 0;
    if (const MgErr err = FNamePtr(&path, name))
        return err;
    if (const MgErr err = OpenArchive(path.Parent(), &archive, kFMReadOnly))
        return err;
    const MgErr err = ArchiveExtractResourceHandle(archive, name, contents);
    CloseArchive(archive);
    return err;
}

MgErr ContainerReadFile(QuadChar kind, const PathRef& path, UHandle* contents)
{
    ContainedData file;
    MgErr err = kNotFoundErr;
    switch (kind) {
    case kInArchive: err = ReadFromArchive(path, &file.contents); break;
    case kInZip: err = OpenFileInZip(path, nullptr, true, &file); break;
    case kInPackedLibrary: err = ROpenFileUseContainer(path, nullptr, nullptr, true, &file); break;
    }
    *contents = file.contents;
    return err;
}

// -- Of an open container

static MgErr ExtractFromArchive(int32_t refnum, const PathRef& inside, ConstPath destination, bool asBytes, ContainedData* out)
{
    uint8_t name[256];
    if (const MgErr err = FNamePtr(&inside, name))
        return err;
    return asBytes ? ArchiveExtractResourceHandle(refnum, name, &out->contents) : ArchiveExtractResource(refnum, name, destination, &out->refnum);
}

MgErr CheckFileInContainer(int32_t refnum, const PathRef& inside, ConstPath destination, QuadChar kind, bool asBytes, ContainedData* out)
{
    *out = {};
    if (!refnum || !inside.IsValid())
        return kArgErr;
    if (kind != kInZip) {
        const MgErr err = ExtractFromArchive(refnum, inside, destination, asBytes, out);
        if (!err || kind == kInArchive)
            return err;
    }
    return ExtractFromZipResource(refnum, inside, destination, asBytes, out);
}

MgErr ContainerGetInfoInResFile(int32_t refnum, const PathRef& inside, QuadChar* kind, CFInfoRec* info)
{
    if (!kind)
        return kArgErr;
    const auto found = [kind](QuadChar in) {
        if (!*kind)
            *kind = in;
        return kNoErr;
    };
    if (*kind != kInArchive) {
        const MgErr err = ZipGetInfoInResFile(refnum, inside, info);
        if (!err || *kind == kInZip)
            return err ? err : found(kInZip);
    }
    uint8_t name[256];
    MgErr err = FNamePtr(&inside, name);
    if (!err)
        err = ArcGetInfoRefNum(refnum, name, info);
    return err ? err : found(kInArchive);
}

MgErr ZipGetInfoInResFile(int32_t refnum, const PathRef& inside, CFInfoRec* info)
{
    if (!refnum || !inside.IsValid() || !inside.IsOfType(PathRef::kRelative))
        return kArgErr;
    Zip zip;
    const MgErr err = zip.OpenZipResource(refnum);
    return err ? err : ZipGetInfoInOpenZip(zip, inside, info);
}

MgErr ContainerRefNumDirList(int32_t refnum, CPStrHandle names, ContainedFileType** records, ListedType** details, int32_t order, int32_t options)
{
    if (!names) {
        DBG_REPORT(kDWarnInternal, "NULL contentsList");
        return kArgErr;
    }
    Zip zip;
    const MgErr err = zip.OpenZipResource(refnum);
    if (err == kResourceNotFoundErr)
        return ArcRefNumDirList(refnum, names, records, details, order, options);
    return err ? err : ZipDirList(zip, names, records, details, order);
}

MgErr FileInContainerRefNum(int32_t refnum, const PathRef& container, const PathRef& file, QuadChar* kind, QuadChar* type)
{
    Store(kind, QuadChar(0));
    Store(type, QuadChar(0));
    if (!FIsAbsPath(&file) || !file.IsWithin(container, kIgnoreCase))
        return kArgErr;
    uint8_t name[256];
    if (!FNamePtr(&file, name) && !FileInArcRefNum(refnum, name, type, nullptr, nullptr)) {
        Store(kind, kInArchive);
        return kNoErr;
    }
    return CodeOf([&]() -> MgErr {
        const PathRef inside = container.GetRelativePathFromThisToThat(file, kIgnoreCase);
        if (!inside.IsValid())
            return kNotFoundErr;
        const MgErr err = FileInZipResource(refnum, inside);
        if (!err) {
            Store(kind, kInZip);
            Store(type, PathRef::GetTypeFromExtension(inside.Name()));
        }
        return err;
    });
}

PathRef ContainerRelativePath(const PathRef& container, const PathRef& file, QuadChar kind)
{
    if (!container.IsValid() || !file.IsValid() || !file.IsWithin(container, kIgnoreCase))
        return PathRef();
    const bool isItself = file.Depth() == container.Depth();
    return isItself && kind == kInArchive ? PathRef() : container.GetRelativePathFromThisToThat(file, kIgnoreCase);
}
