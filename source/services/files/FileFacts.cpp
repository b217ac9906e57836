#include "services/files/FileFacts.h"
#include "core/memory/MemoryManager.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include "loading/containers/Containers.h"
#include "services/files/FileOpening.h"
#include "text/times/TimeManager.h"
#include <algorithm>
#include <cstring>

template <class T> static void Give(T* out, std::type_identity_t<T> value)
{
    if (out)
        *out = value;
}

static MgErr GiveText(OrNull<LStrHandle*> out, MgErr err, OrNull<const void*> text, int32_t length)
{
    if (err && out)
        return DSDisposeHandleAndClear(out), err;
    return out ? SetLStrHandleText(out, text, length) : err;
}

// -- Files

static MgErr ReadInfo(ConstPath path, bool withInfo, CFInfoRec* info, OrNull<Path> resolved, Bool32* isShortcut)
{
    if (!FIsAPath(path))
        return path ? kArgErr : kNotFoundErr;
    MgErr err = withInfo ? FGetInfo64(path, info) : path->Exists() ? kNoErr : kNotFoundErr;
    if (!err)
        err = FIsShortcut(path, isShortcut);
    return err || !resolved ? err : FGetCanonicalPath(path, &resolved);
}

MgErr FPInfo(ConstPath path, OrNull<uint8_t*> isFolder, OrNull<int64_t*> size, OrNull<ATime128*> modified, OrNull<Path> resolved,
             OrNull<uint8_t*> isShortcut)
{
    CFInfoRec info{};
    int32_t shortcut = 0;
    const MgErr err = ReadInfo(path, isFolder || size || modified, &info, resolved, &shortcut);
    if (err) {
        info = {};
        if (resolved)
            FNotAPath(resolved);
    }
    Give(isFolder, info.isFolder != 0);
    Give(size, info.size);
    Give(modified, ATime128::FromParts(info.modified, 0));
    Give(isShortcut, !err && shortcut);
    return err;
}

MgErr FPGetVolumeInfo(ConstPath absolutePath, OrNull<Path> volumePath, OrNull<uint64_t*> total, OrNull<uint64_t*> used, OrNull<uint64_t*> free,
                      OrNull<uint32_t*> blockSize)
{
    uint64_t all = 0, left = 0;
    uint32_t block = 0;
    MgErr err = CheckPath(absolutePath);
    if (!err)
        err = FMGetVolInfo64(absolutePath, &left, &all, &block);
    if (!err && volumePath)
        err = FMGetVolPath(absolutePath, &volumePath);
    if (err) {
        all = left = block = 0;
        if (volumePath)
            FNotAPath(volumePath);
    }
    Give(total, all);
    Give(used, all - left);
    Give(free, left);
    Give(blockSize, block);
    return err;
}

// -- Rights and types

static MgErr SetRights(OrNull<ConstPath> path, OrNull<LStrHandle> owner, OrNull<LStrHandle> group, OrNull<const int16_t*> permissions)
{
    if (!FIsAPath(path) || LHStrLen(owner) < 0 || LHStrLen(group) < 0)
        return kArgErr;
    if (!owner && !group && !permissions)
        return kNoErr;
    uint8_t names[2][256] = {};
    if (owner)
        LToPStr(*owner, names[0]);
    if (group)
        LToPStr(*group, names[1]);
    return FSetAccessRights(path, names[0], names[1], permissions ? *permissions : 0);
}

MgErr FPAccessRights(ConstPath path, OrNull<LStrHandle> newOwner, OrNull<LStrHandle> newGroup, OrNull<const int16_t*> newPermissions,
                     OrNull<LStrHandle*> owner, OrNull<LStrHandle*> group, OrNull<int16_t*> permissions)
{
    uint8_t names[2][256] = {};
    int32_t rights = 0;
    MgErr err = SetRights(path, newOwner, newGroup, newPermissions);
    if (!err)
        err = FGetAccessRights(path, names[0], names[1], &rights);
    Give(permissions, int16_t(err ? 0 : rights));
    const MgErr ownerErr = GiveText(owner, err, names[0] + 1, names[0][0]);
    const MgErr groupErr = GiveText(group, err, names[1] + 1, names[1][0]);
    return err ? err : ownerErr ? ownerErr : groupErr;
}

constexpr QuadChar kUnknownType = MakeQuadChar("????"), kCreator = MakeQuadChar("QRMX");

static MgErr ReadType(ConstPath path, CFInfoRec* info)
{
    const MgErr err = FGetInfo64(path, info);
    if (!err || FindContainerKind(*path) != kInPackedLibrary)
        return err;
    info->type = PathRef::GetTypeFromExtension(path->Name());
    if (!info->type)
        info->type = kUnknownType;
    info->creator = kCreator;
    return kNoErr;
}

MgErr FPTypeAndCreator(ConstPath path, OrNull<LStrHandle> newType, OrNull<LStrHandle> newCreator, OrNull<LStrHandle*> type,
                       OrNull<LStrHandle*> creator)
{
    const auto isType = [](LStrHandle text) { return !text || LHStrLen(text) == 4; };
    CFInfoRec info{};
    MgErr err = FIsAPath(path) && isType(newType) && isType(newCreator) ? ReadType(path, &info) : kArgErr;
    if (!err && (newType || newCreator))
        err = kFileTypeErr;
    const MgErr typeErr = GiveText(type, err, &info.type, 4);
    const MgErr creatorErr = GiveText(creator, err, &info.creator, 4);
    return err ? err : typeErr ? typeErr : creatorErr;
}

// -- Times

constexpr int32_t kTimeTextSize = 128;

MgErr DateLStr(LStrHandle* text, uint32_t secondsSince1904, DateStyle style)
{
    char buffer[kTimeTextSize] = {};
    DateCStringInto(secondsSince1904, std::clamp(style, kShortDate, kMediumDate), buffer);
    return SetLStrHandleText(text, buffer, int32_t(std::strlen(buffer)));
}

MgErr TimeLStr(LStrHandle* text, uint32_t secondsSince1904, Bool32 withSeconds)
{
    char buffer[kTimeTextSize] = {};
    TimeCStringInto(secondsSince1904, withSeconds, buffer);
    return SetLStrHandleText(text, buffer, int32_t(std::strlen(buffer)));
}
