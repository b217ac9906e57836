// Opens program units for people and clients: loads them, and starts those that are to run. Main thread.
#pragma once
#include "linker/graph/LoadState.h"

// Opens a unit by its path; a path that isn't absolute only finds a loaded unit by its name. Returns kArgErr without a
// path, kNoFurtherLoadsErr if the context is closing, or the error of the load. A unit that can't run is still opened;
// the reason is added to the problems of the load in progress, if there is one.
[[nodiscard]] MgErr OpenInstrument(OrNull<JQContext*> context, ConstPath path, OrNull<Gexon**> unit, LoadStateFlags flags);

// Opens all top-level units of a program file; null stands for the program that was built into the engine's own file.
// Returns kNotFoundErr if the file has no such units. If none could be opened, returns the first error.
[[nodiscard]] MgErr OpenTopLevelKQs(OrNull<JQContext*> context, OrNull<const PathRef*> file, LoadStateFlags flags);

std::string WhyBad(Gexon* unit);  // explains to people why the unit can't run

// Register how the application opens the files of units and their archives.
void RegisterKQFileTypes();
void UnregisterKQFileTypes();

// Called when a unit that was opened to run has ended. The argument is the unit.
void CleanupCloseKQ(OrNull<void*> unit);
void CleanupRemovePurgeability(void* unit);
void LetGoOfOpened(Gexon* unit);  // releases the engine's hold on a program that it has started
