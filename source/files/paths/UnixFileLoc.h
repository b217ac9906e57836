// Makes a file object from a plain text, for logs and traces.
#pragma once
#include "core/Types.h"
#include "text/streams/FileLoc.h"

// For kinds 0, 2 and 4 the text is a name in the temporary folder; for all others it is a whole path. Throws
// JQExcept: kArgErr for null, kNotFoundErr if the text is too long. The caller deletes the result.
enum FileLocKind : int32_t { kFileLocTemp = 0, kFileLocPath = 3, kFileLocTrace = 4 };
FileLoc* NewUnixFileLoc(FileLocKind kind, const char* nameOrPath, bool addTextExtension);
