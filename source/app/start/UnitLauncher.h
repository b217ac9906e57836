// Starts the program units named by settings: the start-up application, and the units that are launched with
// it.
#pragma once
#include "app/interfaces/JQMainImports.h"

class LoadState;

MgErr StartUnitLauncher();
void StopUnitLauncher();  // also stops and closes all units

// Reports errors in a program, and in units that it needs. Says nothing if there are none.
void TellOfProblems(const PathRef& file, const LoadState& load, MgErr err);

// Prints on the console, and logs, which application the settings name for start-up. Prints nothing if there
// is none.
void ReportStartupApplication();
