// Starts the program units that settings name: the start-up application, and those that are launched beside it.
#pragma once
#include "app/interfaces/JQMainImports.h"

MgErr StartUnitLauncher();
void StopUnitLauncher();  // stops and closes all units, too

// Says on the console, and in the log, which application the settings want started. Nothing when there is none to start.
void ReportStartupApplication();
