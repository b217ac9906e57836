// What the settings say about the start-up application, and what it brings along of its own.
#pragma once
#include "core/MgErr.h"

// Names the default application where the settings name none, so that a host finds the token; then, if an application is
// to be launched, adds the settings of the .ini file beside it to the engine's, for this run. Those that are there already
// win. It comes before whatever reads settings but the log, the memory manager and the timers: they read their switches again. What they
// open at the beginning, such as the log's file, goes by the engine's settings alone.
MgErr InitStartupAppSettings();

// Names the rules about who may connect that zero bytes in the settings may have taken: until somebody sets them again, others hold.
void TellOfLostRules();

void SaveChangedSettings();  // what clients may have changed for good. Nothing after a failed start: it has nothing worth keeping

void PrependAppFoldersToPath();  // shared libraries are looked for beside the application, too, and in "data" there
