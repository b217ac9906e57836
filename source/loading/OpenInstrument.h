// Opens program units for people and clients: loads them, and runs those that are to run. Main thread.
#pragma once
#include "linker/graph/LoadState.h"

// A path that is not absolute only names a unit that is loaded. The unit output may be null. kArgErr: no path.
// kNoFurtherLoadsErr. Else the error of the load; a unit that cannot run is opened all the same, and the load in
// force, if there is one, has the reason among its problems.
[[nodiscard]] MgErr OpenInstrument(OrNull<JQContext*> context, ConstPath path, OrNull<Gexon**> unit, LoadStateFlags flags);

// Every top-level unit of a program file, or of the engine's own when it was built into one (null). kNotFoundErr: it has
// none. Else the first error, when nothing could be opened.
[[nodiscard]] MgErr OpenTopLevelKQs(OrNull<JQContext*> context, OrNull<const PathRef*> file, LoadStateFlags flags);

// How the application opens the files of units and their archives, when somebody asks it to.
void RegisterKQFileTypes();
void UnregisterKQFileTypes();

// For units that were opened to run, when they have ended. The argument is the unit.
void CleanupCloseKQ(OrNull<void*> unit);
void CleanupRemovePurgeability(void* unit);
void LetGoOfOpened(Gexon* unit);  // the engine keeps the program that it has started, until something replaces it
