// Smart probes are ordinary units that are called with the value of a wire, and return whether execution should stop there.
// The clump that produced the value waits until the probe has answered.
#pragma once
#include "core/Types.h"

class DataSpace;
class Gexon;
struct DSHeader;
struct QElement;

bool IsSmartProbe(OrNull<const Gexon*> unit);

// Selects whether the probe's terminals use the probed values or the probe's own. Returns the index of the panel element
// that receives the value, or -1 if there is none.
int32_t SetSmartProbeParams(DSHeader* probe, bool probedData);

// Runs the probe with the present value of its wire, or with the last recorded one if keptValue is set. Returns false if the
// probe is busy or there is no value. The clump, which may be null, waits for the probe. Call with the probed data space's
// lock held.
bool StartSmartProbe(Gexon* probe, OrNull<DataSpace*> probed, OrNull<QElement*> clump, bool keptValue);
// Makes the clump wait until the probe is free. Returns false if it is free already. Call with the probed data space's lock
// held.
bool WaitForBusyProbe(Gexon* probe, QElement* clump);

// Makes a clump wait for `count` probes. ScheduleProbedQE is called when one of them has finished; the last call queues the
// clump. Any thread may call these.
void ExpectProbes(QElement* clump, int32_t count);  // throws std::bad_alloc
int32_t ScheduleProbedQE(QElement* clump);          // returns how many probes are left

void ResetSmartProbes(DSHeader* probed);
// Main thread, as the functions that follow. The probe must already be detached. Returns false if it still runs after that time: a clump
// that waited for it continues nevertheless.
bool StopSmartProbe(Gexon* probe, uint32_t patienceMs);
void ReserveProbe(Gexon* probe);    // reserves the probe for the run of the unit that it watches
void UnreserveProbe(Gexon* probe);
bool IsSubKQOfSmartProbe(Gexon* unit);  // whether a smart probe calls the unit, directly or indirectly
void CountSmartProbes(int32_t delta);  // call with 1 or -1 when a smart probe is attached or detached; with none, checks are skipped
