// A file that is named by its text alone, for logs and traces.
#pragma once
#include "core/Types.h"
#include "text/streams/FileLoc.h"

// Kinds 0, 2 and 4 lie in the temporary folder, all others are a whole path. Throws a JQExcept: kArgErr for
// null, kNotFoundErr for a text that is too long. The caller deletes the result.
enum FileLocKind : int32_t { kFileLocTemp = 0, kFileLocPath = 3, kFileLocTrace = 4 };
FileLoc* NewUnixFileLoc(FileLocKind kind, const char* nameOrPath, bool addTextExtension);
