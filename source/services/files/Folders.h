// What programs do with folders and whole files. Paths must be absolute and not empty, else kNotAbsolutePathErr.
#pragma once
#include "services/files/FileOpening.h"
#include "text/strings/LString.h"

// The names of files and folders, each output may be null; a container of program units is a folder, too. The pattern is empty
// or what FStrFitsPat knows. With a type only the datalogs of such records count as files. Both are empty after an error.
MgErr FPListFolder(ConstPath folder, OrNull<LStrHandle> pattern, OrNull<const DSTM*> map, int32_t recordTypeIndex, OrNull<LStrArrayHandle*> files,
                   OrNull<LStrArrayHandle*> folders);
MgErr FPCreateFolder(ConstPath path);  // with its parents. kExistsErr
// kIOErr: the folder is not empty, and recursive is not set. Through a link to a folder its contents go; the link stays, and the
// folder: kPermissionErr when only that was to go.
MgErr FPDeleteWithContents(ConstPath path, Bool32 recursive);

// To the target or, when that is a folder, into it. The result, or the path at which something failed, may be null.
// kExistsErr: the target is there, and overwrite is not set. kArgErr: there is no folder for it, or it would move into itself.
MgErr FPCopy(ConstPath source, ConstPath target, OrNull<Path> result, Bool32 overwrite, OrNull<Path> errorPath);  // source and target: absolute
MgErr FPMove(ConstPath source, ConstPath target, OrNull<Path> result, Bool32 overwrite, OrNull<Path> errorPath);  // source and target: absolute
