// The nodes that format values into files and read values from files. `file` is a path if isPath is set, else a refnum; see
// services/files/FileArgument.h. Formats, values and their errors are as in FormatNodes.h. Errors of files are negative,
// too, except kMemErr.
#pragma once
#include "services/files/FileOpening.h"
#include "services/strings/FormatArguments.h"
#include "text/strings/LString.h"

// Writes at the file's position. If `file` is a path, the file is created if necessary.
MgErr DoFilPrintfNode(OrNull<LStrHandle> format, uintptr_t file, Bool32 isPath, OrNull<uint32_t*> refnumOut, int32_t count,
                      OrNull<int32_t*> failIndex, OrNull<const ArgumentRecord*> arguments, OrNull<const DSTM*> typeMap);

// Reads at the file's position, and moves it past the text that was read.
MgErr DoFilScanfNode(OrNull<LStrHandle> format, uintptr_t file, Bool32 isPath, OrNull<uint32_t*> refnumOut, int32_t count,
                     OrNull<int32_t*> failIndex, OrNull<const void* const*> defaults, OrNull<const ArgumentRecord*> outputs,
                     OrNull<const DSTM*> typeMap);
