// Operations on paths for programs. Results are stored in paths that the caller provides; after an error they are invalid
// paths.
#pragma once
#include "files/paths/PathFunctions.h"
#include "text/strings/LString.h"
#include "types/core/DSTM.h"

// Appends a name or relative path to `base`. nameOrPath is a Path, an LStrHandle (null for an empty text) or an SString*,
// depending on its type in the map.
MgErr FPBuildPath(OrNull<ConstPath> base, const void* nameOrPath, const DSTM* map, int32_t typeIndex, Path result);
MgErr FPStripPath(ConstPath path, OrNull<Path> parent, OrNull<LStrHandle*> name);  // returns kArgErr for a path without names

// These convert between a path and an array of its names, in which an empty name means the parent folder. FPathToArr and
// FArrToPath throw JQExcept.
void FPathToArr(ConstPath path, OrNull<uint8_t*> relative, OrNull<LStrArrayHandle*> names);
void FArrToPath(OrNull<LStrArrayHandle> names, bool relative, Path path);
MgErr FPPathToArr(ConstPath path, OrNull<uint8_t*> relative, OrNull<LStrArrayHandle*> names);
// A path is relative if `relative` is above 0. Returns kArgErr if the path leads above the root.
MgErr FPArrToPath(OrNull<LStrArrayHandle> names, Bool32 relative, Path path);
// Like FGetPathType, but a path to another computer counts as absolute.
MgErr FPPathType(OrNull<ConstPath> path, PathCode* type);

MgErr FPKQLib(Path path);
MgErr FPTmpDir(Path path);
MgErr FPDefaultFolder(Path path);                   // the default folder for data
MgErr FPKQPath(OrNull<ConstPath> unitPath, Path result);  // unitPath: null if the unit has no path
