// What programs do with paths. Results go into paths that the caller has, and are no path after a failure.
#pragma once
#include "files/paths/PathFunctions.h"
#include "text/strings/LString.h"
#include "types/core/DSTM.h"

// The name is a path, a string or the address of a view of text, as its type says.
// nameOrPath: a Path, an LStrHandle (null for an empty text) or an SString*, as the type beside it says.
MgErr FPBuildPath(OrNull<ConstPath> base, const void* nameOrPath, const DSTM* map, int32_t typeIndex, Path result);
MgErr FPStripPath(ConstPath path, OrNull<Path> parent, OrNull<LStrHandle*> name);  // kArgErr: a path without names

// In an array of names an empty one is a step up. The first two throw JQExcept.
void FPathToArr(ConstPath path, OrNull<uint8_t*> relative, OrNull<LStrArrayHandle*> names);
void FArrToPath(OrNull<LStrArrayHandle> names, bool relative, Path path);
MgErr FPPathToArr(ConstPath path, OrNull<uint8_t*> relative, OrNull<LStrArrayHandle*> names);
MgErr FPArrToPath(OrNull<LStrArrayHandle> names, Bool32 relative, Path path);  // relative: above 0. kArgErr: it leads above the root
MgErr FPPathType(OrNull<ConstPath> path, PathCode* type);               // as FGetPathType; a path to another computer is an absolute one

MgErr FPKQLib(Path path);
MgErr FPTmpDir(Path path);
MgErr FPDefaultFolder(Path path);                   // for data
MgErr FPKQPath(OrNull<ConstPath> unitPath, Path result);  // null: the unit has none
