// Settings for the start-up application, including those that the application brings along.
#pragma once
#include "core/MgErr.h"

// If the settings name no application, stores the default one, so that a host finds the setting. If an
// application is to be launched, adds the settings of the .ini file beside it to the engine's for this run;
// settings that already exist take precedence.
// Call before any component reads settings. Only the log, the memory manager and the timers may start
// earlier: they read their switches again later. What they open at their start, such as the log file, depends
// on the engine's own settings alone.
MgErr InitStartupAppSettings();

// Reports access rules, which say who may connect, that may have been lost because the settings file contains
// zero bytes. Until the rules are set again, the defaults apply.
void TellOfLostRules();

// Saves the settings that clients have changed permanently. Does nothing after a failed start.
void SaveChangedSettings();

// Lets shared libraries also be found in the application's folder and in its subfolder "data".
void PrependAppFoldersToPath();
