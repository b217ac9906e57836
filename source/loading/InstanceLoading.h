// Units that lie inside the file of another one, their owner: where the loader gets them from. Main thread.
#pragma once
#include "core/Types.h"
#include "linker/graph/LoadState.h"

class InstanceKQTable;
class LoadInstrumentSource;

// Opens the unit of that name out of its owner's file. kNotFoundErr: the owner has none; or what reading it met.
[[nodiscard]] MgErr OpenInstanceSourceByName(LoadInstrumentSource* owner, const InstanceKQTable& table, const std::string& name,
                                             LoadInstrumentSource** source);

// kLocaterNotRun: the identity names no such unit, and has a file of its own. Else as LocateKQSource: the owner is found in
// memory or on the disk, and the identity follows its real name and place.
LoadState::LocaterResult OpenInstanceKQSource(LinkIdentity* identityInOut, LoadInstrumentSource** source, LoadState* load);

// Loads the unit out of a source that lies in memory, by a load of its own. The source is closed, and *sourceInOut null, unless
// the caller's load state, which may be null, keeps sources. Null after an error.
Gexon* LoadKQFromSource(MgErr* err, const LinkIdentity& identity, LoadInstrumentSource** filledSourceInOut, OrNull<LoadState*> load);
// The same from the bytes of its file, which stay the caller's. A unit that is loaded already is given, and reported.
Gexon* ExtractAndLoadKQFromHandle(MgErr* err, const LinkIdentity& identity, UHandle bytes, OrNull<LoadState*> load);

// Earlier engines wrote units of that kind to temporary files, which one that was cut off left behind.
MgErr RemoveInstanceExtractionFiles();
