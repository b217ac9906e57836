// The folders of the installation, by what they are for. Settings may move some of them; they are read at the start.
#pragma once
#include "context/IPaths.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include <vector>

class DirChain;

MgErr InitStandardFolders();  // provides IPaths, too
void DisposeStandardFolders();
PathRef EngineFolder();  // as the settings say now: later it is FLibDir's

// Each writes a folder's path, which nobody has to have made. The chain of a target, which may be null, has libraries of its
// own. kArgErr: no output. kNotFoundErr: the folders are not known yet, or no more.
using FolderFunction = MgErr (*)(Path out, const DirChain* chain);
extern "C" {

[[nodiscard]] MgErr FLibDir(Path out, OrNull<const DirChain*> chain);
[[nodiscard]] MgErr FKQLibDir(Path out, OrNull<const DirChain*> chain);
[[nodiscard]] MgErr FUserLibDir(Path out, OrNull<const DirChain*> chain);
[[nodiscard]] MgErr FUserLibrarySetting(Path out, OrNull<const DirChain*> unused);  // the one that the settings may have moved
[[nodiscard]] MgErr FInstrLibDir(Path out, OrNull<const DirChain*> chain);
[[nodiscard]] MgErr FMenusDir(Path out, OrNull<const DirChain*> chain);
[[nodiscard]] MgErr FHelpDir(Path out, OrNull<const DirChain*> chain);
[[nodiscard]] MgErr FProjectDir(Path out, OrNull<const DirChain*> unused);
[[nodiscard]] MgErr FTopKQDir(Path out, OrNull<const DirChain*> unused);  // of the load in progress; else not a path
[[nodiscard]] MgErr FDefaultDataLocDir(Path out, OrNull<const DirChain*> unused);
[[nodiscard]] MgErr FFQSharedDirOld(Path out, OrNull<const DirChain*> unused);
[[nodiscard]] MgErr FInstantiationCacheDir(Path out, OrNull<const DirChain*> unused);
OUTSIDE_API [[nodiscard]] MgErr FLanguageResDir(Path out);  // of the resources in the engine's language
OUTSIDE_API [[nodiscard]] MgErr NewAppPath(Path* newPath);  // a new path: that of the engine's folder. kMemErr

// By a number that programs know. kNotSupportedErr: this target has none. kArgErr: no such number.
[[nodiscard]] MgErr FGetSpecialDir(int32_t kind, Path out);

}

PathRef* SharedFolder();  // of all products of the maker. Null: this machine has none

// Where units are looked for, in order; see IPaths.
const std::vector<PathRef>& KQSearchPaths();
[[nodiscard]] MgErr SetKQSearchPaths(const std::vector<PathRef>& paths);  // for this run. A last element "*": with all folders below; "<foundkq>": where the load has found others
