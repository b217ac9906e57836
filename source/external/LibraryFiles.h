// Files whose paths outside libraries get from the engine, or tell it: they open them by the system's own calls, which may see more than
// the target's disk.
#pragma once
#include "files/paths/PathRef.h"

[[nodiscard]] MgErr PathForLibraries(OrNull<ConstPath> path, std::string* text);
PathRef PathFromLibraries(const char* text);
