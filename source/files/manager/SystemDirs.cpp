#include "files/manager/SystemDirs.h"
#include "core/MGAppInterface.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathFunctions.h"
#include "files/paths/UnixPath.h"
#include "platform/Tasks.h"
#include "text/strings/PString.h"
#include <algorithm>
#include <cstring>

static constexpr char kSystemFolder[] = "/c/fq-rt/system", kVolume[] = "/c";

static MgErr StatVolume(ConstPath path, target::VolumeStatus* status)
{
    UnixPath text(path);
    return text.Error() ? text.Error() : CheckedFileCall(target::statfs(text, status));
}

MgErr FMGetVolInfo64(DiskPath path, OrNull<uint64_t*> freeBytes, OrNull<uint64_t*> totalBytes, OrNull<uint32_t*> blockSize)
{
    target::VolumeStatus status;
    MgErr err = StatVolume(path, &status);
    // A folder that doesn't exist yet would be created on the disk of its nearest existing parent. A missing
    // drive has no such parent: the root isn't one.
    for (PathRef folder = PathRef(path).Parent(); err == kNotFoundErr && folder.Depth() > 0; folder = folder.Parent())
        err = StatVolume(&folder, &status);
    if (err)
        return err;
    if (freeBytes)
        *freeBytes = status.availableBlocks * uint32_t(status.blockSize);
    if (totalBytes)
        *totalBytes = status.blocks * uint32_t(status.blockSize);
    if (blockSize)
        *blockSize = uint32_t(status.blockSize);
    return kNoErr;
}

MgErr FMGetVolInfo(DiskPath path, OrNull<double*> totalBytes, OrNull<double*> freeBytes)
{
    uint64_t total = 0, free = 0;
    if (MgErr err = FMGetVolInfo64(path, &free, &total, nullptr))
        return err;
    if (totalBytes)
        *totalBytes = double(total);
    if (freeBytes)
        *freeBytes = double(free);
    return kNoErr;
}

MgErr FMGetVolPath(DiskPath path, Path* volume)
{
    target::VolumeStatus status, above;
    if (!volume)
        return kArgErr;
    if (MgErr err = StatVolume(path, &status))
        return err;
    PathRef top(path);
    while (top.Depth() > 1) {
        PathRef parent = top.Parent();
        if (MgErr err = StatVolume(&parent, &above))
            return err;
        if (std::memcmp(above.id, status.id, sizeof(status.id)) != 0)
            break;
        top = parent;
    }
    return top.CopyToPath(volume);
}

MgErr FGetVolInfo(Path pathInOut, VInfoRec* info)
{
    target::VolumeStatus status;
    if (!info)
        return kArgErr;
    if (MgErr err = StatVolume(pathInOut, &status))
        return err;
    auto bytes = [&](uint64_t blocks) { return uint32_t(std::min(double(blocks) * status.blockSize, 4294967295.0)); };
    *info = {bytes(status.blocks), bytes(status.blocks - std::min(status.blocks, status.freeBlocks)), bytes(status.availableBlocks)};
    return FMGetVolPath(pathInOut, &pathInOut);
}

MgErr FResDir(Path* path)
{
    static constexpr uint8_t kResource[] = "\x08resource";
    MgErr err = FSystemDir(path);
    bool runTime = !gMGApp || gMGApp->GetIsRunTime() || gMGApp->GetIsFullFeatureRunTime();
    return err || runTime ? err : FAppendName(*path, kResource);
}

MgErr FSystemDir(Path* path) { return FFileSystemCStrToPath(kSystemFolder, path); }
MgErr FGetTempDir(Path* path) { return FFileSystemCStrToPath(kTempFolder, path); }

static std::string gTmpDir = kTempFolder;

void SetTmpDir(const std::string& folderOrDefault) { gTmpDir = folderOrDefault.empty() ? kTempFolder : folderOrDefault; }
MgErr FTmpDir(Path* path) { return FFileSystemCStrToPath(gTmpDir.c_str(), path); }

Path FTmpFilePath(const char* formatOfOneLong, OrNull<Path> path)
{
    static const int32_t engine = taskIdSelf();  // every task gets the number of the first that came here
    uint8_t name[256];
    PPrintf(name, formatOfOneLong, engine);
    MgErr err = FTmpDir(&path);
    if (!err)
        err = FAppendName(path, name);
    if (err)
        FDestroyPath(&path);
    return path;
}

MgErr FGetWorkingDir(Path* path)
{
    char folder[kMaxUnixPath];
    if (!target::getcwd(folder, sizeof(folder)) || !folder[0])
        return kNotFoundErr;
    return FFileSystemCStrToPath(folder, path);
}

MgErr FGetOSFolderPath(Path*, int32_t kind) { return kind == 0 ? kArgErr : kNotFoundErr; }

MgErr GetSystemDir(int32_t kind, Bool32 create, Path* path)
{
    static constexpr const char* kFolders[14] = {nullptr, nullptr, nullptr, nullptr, nullptr, kTempFolder, nullptr,
                                                 nullptr, nullptr, kSystemFolder, kSystemFolder, nullptr, kVolume, nullptr};
    if (!path || kind < 0 || kind >= int32_t(std::size(kFolders)))
        return kArgErr;
    if (!kFolders[kind]) {
        Path none = FNotAPath(*path);
        *path = none ? none : *path;
        return none ? kNoErr : kMemErr;
    }
    if (MgErr err = FFileSystemCStrToPath(kFolders[kind], path))
        return err;
    if (create && !FExists(*path))
        (void)FNewDirAndParents(*path);  // if this fails, using the folder reports the error
    return kNoErr;
}
