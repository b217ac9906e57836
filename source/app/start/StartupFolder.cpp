#include "app/start/StartupFolder.h"
#include "app/start/UnitLauncher.h"
#include "config/ConfigManager.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "diagnostics/DebugTools.h"
#include "files/manager/FListDir.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"
#include "linker/graph/LinkTable.h"
#include "loading/KQFiles.h"
#include "loading/KQLoad.h"
#include "loading/containers/ArchiveDirectory.h"
#include "loading/containers/ArchiveFiles.h"
#include "text/strings/StringUtils.h"
#include "units/Gexon.h"
#include "units/graph/KQLinkObj.h"

bool FindStartupFolder(PathRef* folder)
{
    return !CfgGetDefault(kCfgPath, "JQRTStartUpFolder", folder) && !folder->ToString(PathRef::kStringDisplay).empty();
}

// Lists the files of an archive.
static MgErr ListArchive(const PathRef& archive, std::vector<FolderEntry>* entries)
{
    const AutoDSHandle<UHandle> names(OrThrow(DSNewHClr(sizeof(int32_t)))), types(OrThrow(DSNewHandle(0)));
    const auto list = reinterpret_cast<CPStrHandle>(names.Get());
    auto** const details = reinterpret_cast<ListedType**>(types.Get());
    const MgErr err = ArchiveDirListPat(archive, list, details, kOrderByName, kListTypesOfResourceFiles, nullptr);
    for (int32_t i = 0; !err && i < (*list)->count; i++)
        entries->push_back({StdStringFromPStr(CPStrIndex(list, i)), (*details)[i].flags, (*details)[i].type});
    return err;
}

static bool IsUnitFile(const FolderEntry& entry)
{
    return entry.flags & kListedHasType && (entry.type == kUnitFileType || entry.type == kControlFileType);
}
static bool HoldsUnits(const FolderEntry& entry)
{
    return !(entry.flags & kListedFile) || (entry.flags & kListedHasType && entry.type == kArchiveFileType);
}

static MgErr LoadUnit(const PathRef& path, JQContext* context)
{
    const LinkIdentity identity = LinkIdentity::LinkIdentityFromPath(&path, context);
    Gexon* unit = FindKQByIdentity(identity);
    if (unit && !FPathEqual(unit->m_identity.GetPath(), &path))
        TellUser("Could not load (" + path.ToString(PathRef::kStringDisplay) + ") because (" +
                     unit->m_identity.GetRawPath()->ToString(PathRef::kStringDisplay) + ") in memory", kDPrintf);
    if (!unit && LinkObjFindByName(identity, kAnyKQLinkObjType)) {
        DBG_REPORT(kDPrintf, "CompileFolder: skipping " << path);
        return kNoErr;
    }
    if (!unit) {
        LoadState load(identity, LoadStateFlags::kNone);
        const MgErr err = GetInstHandle(identity, &unit, LoadStateFlags::kNone, nullptr, nullptr) ? kNoErr : kNotFoundErr;
        TellOfProblems(path, load, err);
        if (err)
            return err;
    }
    DBG_REPORT(kDPrintf, "Loading " << unit);
    return kNoErr;
}

static MgErr LoadAll(const PathRef& place, JQContext* context)
{
    const FileExistence kind = FExists(&place);
    if (kind == kNothingThere)
        return kNoErr;
    std::vector<FolderEntry> entries;
    MgErr result = kind == kFolderThere ? ListFolder(&place, kListTypesOfResourceFiles, &entries) : ListArchive(place, &entries);
    if (result)
        TellUser(place.ToString(PathRef::kStringDisplay) + ": " +
                     (result == kPermissionErr ? WhyNoUnit(result) : "this is no folder or archive of programs, or it is damaged"), kDWarn);
    if (result == kResourceNotFoundErr || result == kNotResourceFileErr)
        return kNoErr;  // a file that is no archive
    const auto pathOf = [&](const FolderEntry& entry) {
        PathRef path = place;
        path.Append(entry.name);
        return path;
    };
    for (const FolderEntry& entry : entries)
        if (kind == kFolderThere && HoldsUnits(entry))
            if (const MgErr err = CompileFolder(pathOf(entry), context))
                return err;
    for (const FolderEntry& entry : entries)
        if (IsUnitFile(entry))
            if (const MgErr err = LoadUnit(pathOf(entry), context))
                result = err;
    if (result)
        DBG_REPORT(kDPrintf, "CompileFolder: error " << result << " at " << place);
    return result;
}

MgErr CompileFolder(const PathRef& path, JQContext* context)
{
    return CodeOf([&] { return LoadAll(path, context); });
}
