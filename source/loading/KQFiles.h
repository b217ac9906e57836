// The files of program units: which one belongs to an identity, and what it is. Main thread.
#pragma once
#include "linker/graph/LoadState.h"
#include "loading/TypeResources.h"

class LoadInstrumentSource;

// Opens the unit's file. kFoundWhereExpected; kFoundBySearching: the identity now says where; else there is no source.
LoadState::LocaterResult LocateKQSource(LinkIdentity* identityInOut, LoadInstrumentSource** source, LoadState* load);

// The same where the identity says, and nowhere else, for whoever wants to look into the file.
LoadState::LocaterResult OpenKQSourceForIdentity(const LinkIdentity& identity, LoadInstrumentSource** source);
// For pieces of amalgamations; kLocaterNotRun for others.
LoadState::LocaterResult LocateKQSourceWithoutSearch(const LinkIdentity& identity, LoadInstrumentSource** source);

// What kind of unit the file holds; also a template counts. kNotResourceFileErr: it holds another thing than the wanted.
// Else what reading it met. The output may be null.
[[nodiscard]] MgErr GetKQFileType(const LinkIdentity& identity, WantedFileType wantedOrAny, OrNull<QuadChar*> type);

std::string WhyNoUnit(MgErr err);  // for people, by that error

// Gives each name of the path the letters that it has on the disk. False: the path was right, or it leads nowhere, or a
// name could mean two; then it stays as it is.
bool FindPathCaseInsensitive(Path absolutePathInOut);
