// What paths ask the file manager.
#include "files/manager/FileManager.h"
#include "files/paths/PathCache.h"
#include "files/paths/PathErrors.h"
#include "files/paths/PathFunctions.h"

bool PathRef::Exists() const { return FExists(this) != kNothingThere; }
bool PathRef::IsDirectory() const { return FExists(this) == kFolderThere; }
bool PathRef::IsFile() const { return FExists(this) == kFileThere; }

PathRef PathRef::Volume() const
{
    PathRef volume(*this);
    Path out = &volume;
    if (const MgErr err = FMGetVolPath(this, &out))
        ThrowPathError(err, "PathRef::Volume: Unable to get volume path");
    return volume;
}

MgErr FVolName(ConstPath p, Path out)
{
    if (!p || !out)
        return kArgErr;
    return CodeOf([&] {
        *out = p->Volume();
        return kNoErr;
    });
}

int64_t PathRef::Size(int32_t sizeKind) const
{
    constexpr int32_t kLogicalSize = 1;
    CFInfoRec info;
    if (sizeKind != kLogicalSize)
        ThrowPathError(kNotSupportedErr, "PathRef::Size: Only logical size is supported at the moment");
    if (const MgErr err = FGetInfoOpt(this, &info, 0))
        ThrowPathError(err, "PathRef::Size: Unable to get information about path");
    if (info.isFolder)
        ThrowPathError(kArgErr, "PathRef::Size: Can't get the size of a folder, get DirectoryItemCount");
    return info.size;
}

bool PathRef::IsSpecialFile() const
{
    constexpr uint32_t kLifetime = 400;
    if (Depth() == 0 || IsOfType(kRelative))
        return false;
    const bool isSpecial = FIsSpecialFile(this) != 0;
    std::unique_ptr<CachedBool> entry(new (std::nothrow) CachedBool(kLifetime, isSpecial, false));
    if (entry && SetCache("IsSpecial", entry.get()) == kNoErr)
        (void)entry.release();  // now owned by the cache
    return isSpecial;
}
