// Loading of instance units, which are stored in the file of another unit, their owner. Main thread.
#pragma once
#include "core/Types.h"
#include "linker/graph/LoadState.h"

class InstanceKQTable;
class LoadInstrumentSource;

// Opens the unit of that name from its owner's file. Returns kNotFoundErr if the owner has no such unit, or else the
// error from reading it.
[[nodiscard]] MgErr OpenInstanceSourceByName(LoadInstrumentSource* owner, const InstanceKQTable& table, const std::string& name,
                                             LoadInstrumentSource** source);

// Finds the owner in memory or on the disk, opens the unit from it, and updates the identity to the owner's real name
// and place. Returns kLocaterNotRun if the identity isn't an instance's, so that the unit has a file of its own;
// otherwise the result is that of LocateKQSource.
LoadState::LocaterResult OpenInstanceKQSource(LinkIdentity* identityInOut, LoadInstrumentSource** source, LoadState* load);

// Loads the unit from a source in memory, in a load of its own. Closes the source and sets *filledSourceInOut to null,
// unless the caller's load has the flag kDoNotCloseKQRF. Returns null after an error.
Gexon* LoadKQFromSource(MgErr* err, const LinkIdentity& identity, LoadInstrumentSource** filledSourceInOut, OrNull<LoadState*> load);
// Like LoadKQFromSource, but from the bytes of the unit's file, which the caller still owns. If the unit is loaded
// already, that is reported, and the loaded unit returned.
Gexon* ExtractAndLoadKQFromHandle(MgErr* err, const LinkIdentity& identity, UHandle bytes, OrNull<LoadState*> load);

// Earlier engines wrote instance units to temporary files. Removes those left by an engine that was interrupted.
MgErr RemoveInstanceExtractionFiles();
