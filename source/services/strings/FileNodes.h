// The nodes that format values into files and read them from there. A file is a path when isPath is set, else a refnum: see
// services/files/FileArgument.h. Formats, values and their errors are those of FormatNodes.h; the errors of files are negative, too, but
// for kMemErr.
#pragma once
#include "services/files/FileOpening.h"
#include "services/strings/FormatArguments.h"
#include "text/strings/LString.h"

// Writes where the file stands. A path's file is made if need be.
MgErr DoFilPrintfNode(OrNull<LStrHandle> format, PathOrRefnum file, Bool32 isPath, OrNull<uint32_t*> refnumOut, int32_t count,
                      OrNull<int32_t*> failIndex, OrNull<const ArgumentRecord*> arguments, OrNull<const DSTM*> typeMap);

// The file then stands behind what was read.
MgErr DoFilScanfNode(OrNull<LStrHandle> format, PathOrRefnum file, Bool32 isPath, OrNull<uint32_t*> refnumOut, int32_t count,
                     OrNull<int32_t*> failIndex, OrNull<DefaultValues> defaults, OrNull<const ArgumentRecord*> outputs,
                     OrNull<const DSTM*> typeMap);
