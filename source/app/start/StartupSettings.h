// What the settings say about the start-up application, and what it brings along of its own.
#pragma once
#include "core/MgErr.h"

inline constexpr char kApplicationPathToken[] = "RTTarget.ApplicationPath";

// Names the default application where the settings name none, so that a host finds the token; then, if an application is
// to be launched, adds the settings of the .ini file beside it to those of the main context, for this run. Those that
// are there already win.
MgErr InitStartupAppSettings();

void PrependAppFoldersToPath();  // shared libraries are looked for beside the application, too, and in "data" there
