// Project documents: new ones, and those read from files and downloads.
#pragma once
#include "libraries/project/ProjectInterfaces.h"

int32_t CreateProjectData(IjqProjectData** document);  // with an empty project as its root

// Whatever the result, *document may hold a document, which belongs to the caller. The path says where the contents come
// from and may be null. kArgErr: no document could be made; 74: the contents are no sound project; 1125: they are newer
// than the engine. A document of an older version is marked dirty.
[[nodiscard]] MgErr OpenProjectDataFromBuffer(IjqProjectData** document, ConstPath path, const char* bytes, uint32_t size);
// Also 7: there is no such file; 8: it may not be read.
[[nodiscard]] MgErr OpenProjectDataFromPath(IjqProjectData** document, ConstPath path, bool convertURLs, int32_t unused = 0);
