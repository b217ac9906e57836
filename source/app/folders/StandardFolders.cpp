#include "app/folders/StandardFolders.h"
#include "app/interfaces/JQMGAppInterface.h"
#include "app/folders/PseudoPaths.h"
#include "config/CfgTokens.h"
#include "config/ConfigManager.h"
#include "config/Settings.h"
#include "context/DirChain.h"
#include "context/IPaths.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/MGAppInterface.h"
#include "core/VersionText.h"
#include "diagnostics/errors/Language.h"
#include "files/manager/FileManager.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include "linker/graph/LoadState.h"

namespace {

struct Folders {
    PathRef application, data, shared, pda, rvi, examples, userLibrary;
    std::vector<PathRef> search;
};
Folders* gFolders;  // exists from the service's start to its stop

PathRef Below(PathRef folder, std::initializer_list<const char*> names)
{
    for (const char* name : names)
        folder.Append(name);
    return folder;
}
PathRef Disk() { return Below(PathRef(PathRef::kAbsolute), {"c"}); }

// Returns the folder that the setting names if it exists, or else `otherwise`.
PathRef FolderSetting(const std::string& token, const PathRef& otherwise)
{
    PathRef folder(PathRef::kAbsolute);
    return !CfgGetDefault(kCfgPath, token, &folder) && folder.IsDirectory() ? folder : otherwise;
}

PathRef OwnFolder()
{
    PathRef folder(PathRef::kAbsolute);
    Path out = &folder;
    return FAppPath(&out) ? Disk() : folder;  // without an application path, the engine's files are on the disk's root
}

std::vector<PathRef> ReadSearchPaths()
{
    std::vector<PathRef> configured;
    if (!CfgGetPaths(CfgToken(kSearchPathSetting), &configured))
        return configured;
    const PathRef root(PathRef::kAbsolute);
    std::vector<PathRef> paths{Below(root, {"<topkq>", "*"}), Below(root, {"<foundkq>"}), Below(root, {"<kqlib>", "*"}),
                               Below(root, {"<userlib>", "*"}), Below(root, {"<instrlib>", "*"})};
    PathRef resources(PathRef::kAbsolute);
    if (Path out = &resources; !FResDir(&out))
        paths.push_back(resources);
    return paths;
}

void ReadFolders(Folders* folders)
{
    folders->application = EngineFolder();
    folders->data = FolderSetting(CfgToken(kDataFolderSetting), Below(Disk(), {"fq-rt", "Quormex Data"}));
    const auto inApplication = [&](int32_t token, const char* name) { return FolderSetting(CfgToken(token), Below(folders->application, {name})); };
    folders->pda = inApplication(277, "PDA");
    folders->rvi = inApplication(338, "rvi");
    folders->examples = inApplication(339, "examples");
    folders->userLibrary = inApplication(395, "user.lib");
    const PathRef shared = Below(Disk(), {"fq-rt", "system", "shared"});
    folders->shared = shared.IsDirectory() ? shared : PathRef(PathRef::kAbsolute);
    folders->search = ReadSearchPaths();
}

// Finds the folder for temporary files. The engine can't work without one.
void ReadTmpDir()
{
    PathRef folder(PathRef::kAbsolute);
    Path out = &folder;
    OrThrow(FGetTempDir(&out));
    folder = FolderSetting(CfgToken(kTempFolderSetting), folder);
    if (!folder.Exists())
        throw JQExcept(kNotFoundErr, "There is no temporary folder", _fileName_, __LINE__);
    SetTmpDir(folder.ToString(PathRef::kStringUnix));
}

template <class Make> MgErr Write(Path out, Make make)
{
    if (!out || !gFolders)
        return out ? kNotFoundErr : kArgErr;
    return CodeOf([&] { *out = make(); });
}

PathRef LibraryBase(OrNull<const DirChain*> chain)
{
    PathRef base = gFolders->application;
    if (chain)
        OrThrow(chain->FLibDir(&base));
    return base;
}
MgErr InLibraries(Path out, OrNull<const DirChain*> chain, const char* name)
{
    return Write(out, [&] { return Below(LibraryBase(chain), {name}); });
}

}  // namespace

PathRef EngineFolder() { return FolderSetting("libdir", OwnFolder()); }

MgErr InitStandardFolders()
{
    const MgErr err = CodeOf([] {
        auto folders = std::make_unique<Folders>();
        ReadFolders(folders.get());
        ReadTmpDir();
        gFolders = folders.release();
    });
    if (!err)
        Component<IPaths>::Provide(GetPathsInterface());
    return err;
}

void DisposeStandardFolders()
{
    Component<IPaths>::Provide(nullptr);
    SetTmpDir("");
    delete std::exchange(gFolders, nullptr);
}

PathRef* SharedFolder() { return gFolders && gFolders->shared.Depth() > 0 ? &gFolders->shared : nullptr; }

const std::vector<PathRef>& KQSearchPaths() { return gFolders->search; }
MgErr SetKQSearchPaths(const std::vector<PathRef>& paths) { return CodeOf([&] { gFolders->search = paths; }); }

MgErr FLibDir(Path out, OrNull<const DirChain*> chain)
{
    return Write(out, [&] { return LibraryBase(chain); });
}
MgErr FKQLibDir(Path out, OrNull<const DirChain*> chain) { return InLibraries(out, chain, "kq.lib"); }
MgErr FUserLibDir(Path out, OrNull<const DirChain*> chain) { return InLibraries(out, chain, "user.lib"); }
MgErr FInstrLibDir(Path out, OrNull<const DirChain*> chain) { return InLibraries(out, chain, "instr.lib"); }
MgErr FUserLibrarySetting(Path out, OrNull<const DirChain*>)
{
    return Write(out, [] { return gFolders->userLibrary; });
}
MgErr FMenusDir(Path out, OrNull<const DirChain*> chain) { return InLibraries(out, chain, "menus"); }
MgErr FHelpDir(Path out, OrNull<const DirChain*> chain)
{
    return Write(out, [&] { return Below(chain && chain->GetPath() ? *chain->GetPath() : gFolders->application, {"help"}); });
}
MgErr FProjectDir(Path out, OrNull<const DirChain*>)
{
    return Write(out, [] { return Below(gFolders->application, {"project"}); });
}
MgErr FTopKQDir(Path out, OrNull<const DirChain*>)
{
    const bool isKnown = gLoadState && gLoadState->topLevelFolder.Depth() > 0;  // false for a unit that was asked for by name only
    return Write(out, [=] { return isKnown ? gLoadState->topLevelFolder : PathRef(); });
}
MgErr FDefaultDataLocDir(Path out, OrNull<const DirChain*>)
{
    return Write(out, [] { return gFolders->data; });
}
MgErr FFQSharedDirOld(Path out, OrNull<const DirChain*>)
{
    return Write(out, [] { return gFolders->shared; });
}

MgErr FInstantiationCacheDir(Path out, OrNull<const DirChain*>)
{
    const int32_t forAllUsers = ReadSetting("UsePublicCacheForInstCache");
    return Write(out, [&] {
        constexpr int32_t kAllUsersData = 13;
        PathRef base = gFolders->data;
        if (Path folder = &base; forAllUsers) {
            OrThrow(GetSystemDir(kAllUsersData, 1, &folder));
            base.Append("Tarsenic");
        }
        uint8_t version[256];
        VersionToPStr(gJQAPIVersion, version);
        return Below(base, {"InstCache", std::string(version + 1, version + 1 + version[0]).c_str()});
    });
}

MgErr FLanguageResDir(Path out)
{
    const std::string language = GetJQLanguageName();
    const MgErr err = out ? FResDir(&out) : kArgErr;
    return err || language.empty() ? err : out->TryAppend(language);
}

MgErr NewAppPath(Path* newPath)
{
    if (!newPath)
        return kArgErr;
    *newPath = FEmptyPath(nullptr);
    const MgErr err = *newPath ? FAppPath(newPath) : kMemErr;
    if (err)
        FDestroyPath(newPath);
    return err;
}

MgErr FGetSpecialDir(int32_t kind, Path out)
{
    if (!out || !gFolders)
        return out ? kNotFoundErr : kArgErr;
    switch (kind) {
    case 0: return FMenusDir(out, nullptr);
    case 1: return FKQLibDir(out, nullptr);
    case 3: return FHelpDir(out, nullptr);
    case 4: return FProjectDir(out, nullptr);
    case 5:
    case 25: return FLibDir(out, nullptr);
    case 6: return FTopKQDir(out, nullptr);
    case 7: return FInstrLibDir(out, nullptr);
    case 8: return FUserLibDir(out, nullptr);
    case 9:
    case 10:
    case 22: return kNotSupportedErr;
    case 14: return FPathCpy(out, &gFolders->pda);
    case 15: return FEmptyPath(out) ? kNoErr : kMemErr;
    case 16: return FResDir(&out);
    case 17: return FPathCpy(out, &gFolders->rvi);
    case 18: return FPathCpy(out, &gFolders->examples);
    case 19: {
        const MgErr err = FResDir(&out);
        return err ? err : out->TryAppend("PlugInControls");
    }
    case 21: return FDefaultDataLocDir(out, nullptr);
    case 23:
    case 24: return Write(out, Disk);
    case 26: return FFQSharedDirOld(out, nullptr);
    case 27: return FGetTempDir(&out);
    case 28: return FPathCpy(out, gTargetsDir);
    default: DBG_REPORT(kDWarnInternal, "FGetSpecialDir: Invalid Special Path Requested"); return kArgErr;
    }
}
