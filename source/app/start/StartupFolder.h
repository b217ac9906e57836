// The folder of units that are loaded when the engine starts.
#pragma once
#include "core/MgErr.h"

class JQContext;
class PathRef;

// Returns whether the settings name a folder.
bool FindStartupFolder(PathRef* folder);

// Loads all units in a folder, its subfolders and the archives in it. If a unit fails, the others are still
// loaded. If a subfolder or an archive fails, loading stops. Returns 0 if path doesn't exist.
[[nodiscard]] MgErr CompileFolder(const PathRef& path, JQContext* context);
