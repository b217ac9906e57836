// Finds the file of a program unit, and tells its kind. Main thread.
#pragma once
#include "linker/graph/LoadState.h"
#include "loading/TypeResources.h"

class LoadInstrumentSource;

// Opens the unit's file. Only kFoundWhereExpected and kFoundBySearching come with a source; after kFoundBySearching the
// identity says where the file was found.
LoadState::LocaterResult LocateKQSource(LinkIdentity* identityInOut, LoadInstrumentSource** source, LoadState* load);

// Opens the unit's file without a search, for callers that want to read something from it.
LoadState::LocaterResult OpenKQSourceForIdentity(const LinkIdentity& identity, LoadInstrumentSource** source);
// Opens a piece of an amalgamation without a search. Returns kLocaterNotRun for any other identity.
LoadState::LocaterResult LocateKQSourceWithoutSearch(const LinkIdentity& identity, LoadInstrumentSource** source);

// Stores the kind of unit that the file holds; templates count as units. Returns kNotResourceFileErr if the file holds
// something other than the wanted kind, or else the error from reading it.
[[nodiscard]] MgErr GetKQFileType(const LinkIdentity& identity, QuadChar wantedOrAny, OrNull<QuadChar*> type);

std::string WhyNoUnit(MgErr err);  // explains an error of these functions to people

// Corrects upper and lower case in the path to match the names on the disk. Returns false, and leaves the path as it
// is, if the path was right, leads nowhere, or has a name that matches several files.
bool FindPathCaseInsensitive(Path absolutePathInOut);
