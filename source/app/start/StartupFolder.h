// The folder of units that are loaded when the engine starts.
#pragma once
#include "core/MgErr.h"

class JQContext;
class PathRef;

// Loads every unit of a folder, of those in it, and of archives there. One that fails doesn't keep the others out; a folder that
// fails does. Without such a folder, or archive, there is nothing to do.
[[nodiscard]] MgErr CompileFolder(const PathRef& path, JQContext* context);  // without such a folder nothing happens
