// New values for the probes of a running unit.
#pragma once
#include "core/Types.h"
#include "services/probes/ProbeSupport.h"

class DataSpace;
class Gexon;
struct QElement;

// An element has come behind a node that brings these wires; on its own thread. True: it has to wait for probes, and may run elsewhere
// by now.
bool NodeProbeUpdate(int32_t firstSignalOrNone, int32_t count, DataSpace* dataSpace, QElement* clump, ProbeFlags flags);

// Shows a new probe the last value that was kept. False: there is none.
bool RefreshProbe(OrNull<DataSpace*> dataSpace, int32_t signalOrNone, OrNull<Gexon*> probe);
