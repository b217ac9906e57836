// Converts paths of files that the engine and outside libraries both use. Such libraries open files by system
// calls, which may see more than the target's disk.
#pragma once
#include "files/paths/PathRef.h"

[[nodiscard]] MgErr PathForLibraries(ConstPath path, std::string* text);
PathRef PathFromLibraries(const char* text);
