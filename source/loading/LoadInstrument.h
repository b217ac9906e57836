// Makes one program unit out of its file, with everything that it refers to.
#pragma once
#include "units/LoadInstrumentSource.h"

class LoadState;

// Null after an error, which goes to *err: then nothing is left of the unit. The source is closed, and *sourceInOut null, unless
// the state's flags have kDoNotCloseKQRF. Main thread; loads nest.
Gexon* LoadInstrument(MgErr* err, const LinkIdentity& identity, LoadInstrumentSource** filledSourceInOut, LoadState* load);
