#include "loading/containers/ArchiveComponent.h"
#include "core/memory/AutoDeletor.h"
#include "files/paths/PathFunctions.h"
#include "linker/LinkerImports.h"
#include "loading/containers/ArchiveData.h"
#include "loading/containers/ArchiveFiles.h"
#include "loading/containers/Containers.h"
#include "loading/containers/PackedLibraryAccess.h"
#include "loading/containers/PackedLibraryPaths.h"
#include <utility>

static bool IsInPackedLibrary(const PathRef& path, const LinkIdentity* identity)
{
    return identity ? identity->IsInPackedLibrary() : JQLibpPathInJQLibp(path);
}

static MgErr TakeResFile(MgErr err, const ContainedData& file, int32_t* refnum)
{
    DSDisposeHandle(file.contents);
    *refnum = file.refnum;
    return err || *refnum ? err : kNotFoundErr;
}

static MgErr OpenPackedUnit(const PathRef& path, const LinkIdentity* identity, int32_t* refnum)
{
    ContainedData file;
    const MgErr err = identity ? ROpenFileUseContainerForIdentity(*identity, nullptr, false, &file)
                               : ROpenFileUseContainer(path, nullptr, nullptr, false, &file);
    return TakeResFile(err, file, refnum);
}

static MgErr OpenUnitInZip(const PathRef& path, int32_t* refnum)
{
    ContainedData file;
    const MgErr err = OpenFileInZip(path, nullptr, false, &file);
    return TakeResFile(err, file, refnum);
}

// The unit stays in the archive, whose refnum and number of the unit say where.
static MgErr OpenUnitInArchive(const PathRef& path, int32_t* refnum, int32_t* entryID)
{
    uint8_t name[256];
    int32_t archive = 0;
    if (const MgErr err = OpenArchive(path.Parent(), &archive, kFMReadOnly))
        return FExistsUseArc(path) == kFileThere ? kNoUnitFileErr : err;
    MgErr err = FNamePtr(&path, name);
    if (!err)
        err = FileInArcRefNum(archive, name, nullptr, entryID, nullptr);
    if (err)
        CloseArchive(archive);
    else
        *refnum = archive;
    return err;
}

namespace {

struct JQArchiveInterface : IJQArchive {
    MgErr OpenCtlOrKQPathAsRscFileNoCong(ConstPath path, int32_t mode, int32_t* refnum, int32_t* entryID, const LinkIdentity* identity) override
    {
        *entryID = 0;
        *refnum = 0;
        const MgErr err = ROpenFile(path, mode, refnum, nullptr, nullptr);
        if (!err && identity)
            identity->SetFileStateIfUnchecked(kFilePlain);  // else somebody asks the disk for it
        if (!err || !path)
            return err;
        if (IsInPackedLibrary(*path, identity))
            return OpenPackedUnit(*path, identity, refnum);
        return ZipPathInZip(*path) ? OpenUnitInZip(*path, refnum) : OpenUnitInArchive(*path, refnum, entryID);
    }
    MgErr ArchiveExtractResource(int32_t refnum, int32_t entryID, ConstPath destination, int32_t* out) override
    {
        return ::ArchiveExtractResource(refnum, entryID, destination, out);
    }
    const ADEntry* GetADEntryForName(int32_t refnum, ConstPStr name) override { return ::GetADEntryForName(refnum, name); }
};
JQArchiveInterface gArchives;

struct : IArcCaching {
    bool IsArcCaching() override { return ::IsArcCaching(); }
    void StartArcCaching() override { ::StartArcCaching(); }
    void StopArcCaching() override { ::StopArcCaching(); }
    MgErr CloseArchive(int32_t refnum) override { return ::CloseArchive(refnum); }
} gArcCaching;

struct : IContainedFiles {
    MgErr Read(QuadChar container, const LinkIdentity& identity, UHandle* contents) override
    {
        if (container == kInArchive || container == kInZip)
            return ContainerReadFile(container, *identity.GetRawPath(), contents);
        ContainedData file;
        PathRef path = *identity.GetRawPath();
        const MgErr err = JQLibpEmbeddedDescriptionPath(&path) ? ROpenFileUseContainerForIdentity(identity, nullptr, true, &file)
                                                               : ROpenFileUseContainer(path, identity.GetContext(), nullptr, true, &file);
        *contents = file.contents;
        return err;
    }
} gContainedFiles;

}  // namespace

MgErr StartArchives()
{
    Component<IJQArchive>::Provide(&gArchives);
    Component<IArcCaching>::Provide(&gArcCaching);
    Component<IContainedFiles>::Provide(&gContainedFiles);
    return kNoErr;
}

void StopArchives()
{
    Component<IContainedFiles>::Provide(nullptr);
    Component<IArcCaching>::Provide(nullptr);
    Component<IJQArchive>::Provide(nullptr);
    CloseArchiveFiles();
}

MgErr ReadFileIntoHandle(const PathRef& path, UHandle* contents, bool asCountedString)
{
    *contents = nullptr;
    File file = nullptr;
    const MgErr err = FMOpen(&file, &path, kFMReadOnly, kFMDenyNone);
    return err ? err : ReadFileIntoHandle(file, contents, asCountedString);
}

MgErr ReadFileIntoHandle(File file, UHandle* contents, bool asCountedString)
{
    *contents = nullptr;
    int32_t size = 0;
    const uint32_t header = asCountedString ? kLStrHeader : 0;
    MgErr err = FGetEOF(file, &size);
    AutoDSHandle<UHandle> data(err ? nullptr : DSNewHandle(header + uint32_t(size)));
    if (!err && !data)
        err = kMemErr;
    if (!err) {
        if (asCountedString)
            reinterpret_cast<LStr*>(*data.Get())->cnt = size;
        err = FMRead(file, size, nullptr, *data.Get() + header);
    }
    FMClose(file);
    if (!err)
        *contents = data.Detach();
    return err;
}
