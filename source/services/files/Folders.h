// Operations of programs on folders and whole files. Paths must be absolute and not empty; others give kNotAbsolutePathErr.
#pragma once
#include "services/files/FileOpening.h"
#include "text/strings/LString.h"

// Lists the names of files and folders; both outputs may be null. A container of program units counts as a folder. The
// pattern may be empty, or one that FStrFitsPat accepts. With a record type, only datalogs of such records are listed as
// files. After an error both lists are empty.
MgErr FPListFolder(ConstPath folder, OrNull<LStrHandle> pattern, OrNull<const DSTM*> map, int32_t recordTypeIndex, OrNull<LStrArrayHandle*> files,
                   OrNull<LStrArrayHandle*> folders);
MgErr FPCreateFolder(ConstPath path);  // Also creates missing parent folders. Returns kExistsErr if the path exists.
// Returns kIOErr if the folder isn't empty and `recursive` isn't set. If the path is a link to a folder, `recursive` deletes
// the folder's content, but the folder and the link remain; without `recursive`, a link to an empty folder gives
// kPermissionErr.
MgErr FPDeleteWithContents(ConstPath path, Bool32 recursive);

// These copy or move to the target path or, if that is a folder, into it. `result` receives the new path, errorPath the path
// where an error occurred; both may be null. Return kExistsErr if the target exists and `overwrite` isn't set, and kArgErr
// if the target's folder doesn't exist or the source would be moved into itself.
MgErr FPCopy(ConstPath source, ConstPath target, OrNull<Path> result, Bool32 overwrite, OrNull<Path> errorPath);
MgErr FPMove(ConstPath source, ConstPath target, OrNull<Path> result, Bool32 overwrite, OrNull<Path> errorPath);
