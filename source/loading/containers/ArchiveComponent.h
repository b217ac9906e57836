// Lets other folders load what is stored in archives and other containers.
#pragma once
#include "files/manager/FileManager.h"

MgErr StartArchives();
void StopArchives();

// Reads the whole file into a new handle, which the caller owns. With asCountedString, the size precedes the bytes.
[[nodiscard]] MgErr ReadFileIntoHandle(const PathRef& path, UHandle* newContents, bool asCountedString);
[[nodiscard]] MgErr ReadFileIntoHandle(File fileToClose, UHandle* newContents, bool asCountedString);  // also closes the file
