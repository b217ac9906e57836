// Shows archives and the other containers to the folders that load what lies in them.
#pragma once
#include "files/manager/FileManager.h"

MgErr StartArchives();
void StopArchives();

// The whole file in a new handle of the caller; as a counted string its size stands before the bytes.
[[nodiscard]] MgErr ReadFileIntoHandle(const PathRef& path, UnsetHandle contents, bool asCountedString);
[[nodiscard]] MgErr ReadFileIntoHandle(File fileToClose, UnsetHandle contents, bool asCountedString);  // and closes it
