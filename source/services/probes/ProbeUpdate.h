// Passes new values on to the probes of a running unit.
#pragma once
#include "core/Types.h"
#include "services/probes/ProbeSupport.h"

class DataSpace;
class Gexon;
struct QElement;

// Call on the clump's own thread when it has passed a node that produces these signals. Returns true if the clump has to
// wait for probes; it may then already run on another thread.
bool NodeProbeUpdate(int32_t firstSignalOrNone, int32_t count, DataSpace* dataSpace, QElement* clump, ProbeFlags flags);

// Shows the last recorded value in a new probe. Returns false if there is none.
bool RefreshProbe(OrNull<DataSpace*> dataSpace, int32_t signalOrNone, OrNull<Gexon*> probe);
