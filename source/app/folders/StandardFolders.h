// The standard folders of the installation. Settings may move some of them; these settings are read at
// start-up.
#pragma once
#include "context/IPaths.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include <vector>

class DirChain;

MgErr InitStandardFolders();  // also provides IPaths
void DisposeStandardFolders();
PathRef EngineFolder();  // reads the settings on each call; after start-up use FLibDir

// Each function writes the path of a folder, which may not exist yet. `chain` holds the library folders of a
// target; null means the engine's own. Returns kArgErr if `out` is null, and kNotFoundErr before
// InitStandardFolders and after DisposeStandardFolders.
using FolderFunction = MgErr (*)(Path out, const DirChain* chain);
extern "C" {

[[nodiscard]] MgErr FLibDir(Path out, OrNull<const DirChain*> chain);
[[nodiscard]] MgErr FKQLibDir(Path out, OrNull<const DirChain*> chain);
[[nodiscard]] MgErr FUserLibDir(Path out, OrNull<const DirChain*> chain);
[[nodiscard]] MgErr FUserLibrarySetting(Path out, OrNull<const DirChain*> unused);  // the user library folder as set in the settings
[[nodiscard]] MgErr FInstrLibDir(Path out, OrNull<const DirChain*> chain);
[[nodiscard]] MgErr FMenusDir(Path out, OrNull<const DirChain*> chain);
[[nodiscard]] MgErr FHelpDir(Path out, OrNull<const DirChain*> chain);
[[nodiscard]] MgErr FProjectDir(Path out, OrNull<const DirChain*> unused);
// top-level folder of the load in progress; not a path if there is none
[[nodiscard]] MgErr FTopKQDir(Path out, OrNull<const DirChain*> unused);
[[nodiscard]] MgErr FDefaultDataLocDir(Path out, OrNull<const DirChain*> unused);
[[nodiscard]] MgErr FFQSharedDirOld(Path out, OrNull<const DirChain*> unused);
[[nodiscard]] MgErr FInstantiationCacheDir(Path out, OrNull<const DirChain*> unused);
OUTSIDE_API [[nodiscard]] MgErr FLanguageResDir(Path out);  // folder with resources in the engine's language
OUTSIDE_API [[nodiscard]] MgErr NewAppPath(Path* newPath);  // gives a new path to the engine's folder; kMemErr

// Finds a folder by the number that programs use for it. Returns kNotSupportedErr if this target has no such
// folder, and kArgErr for an unknown number.
[[nodiscard]] MgErr FGetSpecialDir(int32_t kind, Path out);

}

PathRef* SharedFolder();  // folder shared by all products of the maker; null if this machine has none

// The folders in which units are searched for, in this order; see IPaths.
const std::vector<PathRef>& KQSearchPaths();
// Replaces the search paths until the engine ends. If the last name of a path is "*", all its subfolders are
// searched too. "<foundkq>" stands for folders in which the current load has already found units.
[[nodiscard]] MgErr SetKQSearchPaths(const std::vector<PathRef>& paths);
