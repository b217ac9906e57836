/*
 * Resolves relative paths against a base folder and keeps growable arrays of owned paths.
 * InsertIntoPathArray stores its own copy of the path, so the caller keeps the original, and
 * DisposePathArray destroys the copies before the handle that holds them. The existence check
 * ignores its context.
 */
#include "context/IPaths.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "files/manager/FileManager.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include <algorithm>

MgErr IPaths::ResolveRelPathForLinker(ConstPath relative, ConstPath base, Path* out)
{
    if (!out)
        return kArgErr;
    Path made = FEmptyPath(*out);
    if (!made)
        return kMemErr;
    *out = made;
    if (!relative) {
        DBG_REPORT(kDWarnInternal, "Called without a relative path, should have called RelOrEmpty variant");
        return kNoErr;
    }
    // Depth 1 is a bare name such as "a.kq": it is kept as it is, not placed in the base folder.
    if (!FIsAPathOfType(relative, kRelPathCode) || FDepth(relative) == 1)
        return FPathCpy(made, relative);
    if (!base) {
        DBG_REPORT(kDWarnInternal, "No folder to which the path " << *relative << " is relative");
        return FPathCpy(made, relative);
    }
    return FAddPath(base, relative, made);
}

MgErr IPaths::InsertIntoPathArray(PathArrayHandle* array, ConstPath path, ListPosition positionOrEnd)
{
    if (!array || !path)
        return kArgErr;
    Path copy = nullptr;
    if (MgErr err = path->CopyToPath(&copy))
        return err;
    const int32_t count = *array ? (**array)->count : 0;
    const uint32_t size = offsetof(PathArrayRec, paths) + (count + 1) * sizeof(Path);
    // On failure the array keeps its old count, so only the new copy has to be destroyed.
    if (MgErr err = DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(array), size)) {
        FDestroyPath(&copy);
        return err;
    }
    PathArrayRec& record = ***array;
    // With 3 paths, position 1 moves paths 1 and 2 to 2 and 3, the last one first so that none is
    // overwritten. Position 9 is clamped to 3 and appends.
    Path* const place = record.paths + std::clamp<int32_t>(positionOrEnd, 0, count);
    std::copy_backward(place, record.paths + count, record.paths + count + 1);
    *place = copy;
    record.count = count + 1;
    return kNoErr;
}

void IPaths::DisposePathArray(OrNull<PathArrayHandle*> array)
{
    if (!array || !*array)
        return;
    for (int32_t i = 0; i < (**array)->count; i++)
        FDestroyPath(&(**array)->paths[i]);
    DSDisposeHandle(*array);
    *array = nullptr;
}

FileExistence IPaths::FExistsUseContainer(OrNull<ConstPath> path, OrNull<JQContext*>) { return FExists(path); }
QuadChar IPaths::FindContainerKind(ConstPath path) { return path->Parent().IsFile() ? kInArchive : 0; }

MgErr IPaths::FLibDir(Path out, OrNull<const DirChain*>) { return out ? FAppPath(&out) : kArgErr; }
