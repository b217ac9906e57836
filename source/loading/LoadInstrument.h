// Makes one program unit from its file, and loads everything that the unit refers to.
#pragma once
#include "units/LoadInstrumentSource.h"

class LoadState;

// Returns null after an error, with the error in *err; nothing remains of the unit then. Closes the source and sets
// *filledSourceInOut to null, unless the load has the flag kDoNotCloseKQRF. Main thread; loads may be nested.
Gexon* LoadInstrument(MgErr* err, const LinkIdentity& identity, LoadInstrumentSource** filledSourceInOut, LoadState* load);
