// Smart probes: ordinary units that run with the value of a wire, and answer whether to stop there. Until then the clump that has
// brought the value waits.
#pragma once
#include "core/Types.h"

class DataSpace;
class Gexon;
struct DSHeader;
struct QElement;

bool IsSmartProbe(OrNull<const Gexon*> unit);

// Whether the probe's terminals show the values that it was given, or its own. The panel element that takes the value; -1: it has none.
int32_t SetSmartProbeParams(DSHeader* probe, bool probedData);

// Starts the probe with what is on its wire, or with the last value that was kept. False: it is busy, or there is no value. The
// element, which may be null, waits for it. Under the probed data space's lock.
bool StartSmartProbe(Gexon* probe, OrNull<DataSpace*> probed, OrNull<QElement*> clump, bool keptValue);
// The element waits until the probe is free. False: it is already. Under the same lock.
bool WaitForBusyProbe(Gexon* probe, QElement* clump);

// An element waits for so many probes. Each end is told here, and the last one queues the element. Any thread.
void ExpectProbes(QElement* clump, int32_t count);  // throws std::bad_alloc
int32_t ScheduleProbedQE(QElement* clump);          // how many are left

void ResetSmartProbes(DSHeader* probed);
void StopSmartProbe(Gexon* probe);  // which is on no list any more. Main thread, as what follows
void ReserveProbe(Gexon* probe);    // it belongs to the run of the unit that it watches
void UnreserveProbe(Gexon* probe);
bool IsSubKQOfSmartProbe(Gexon* unit);  // such a probe calls it, or another one that does
void CountSmartProbes(int32_t delta);  // who hooks and unhooks them tells it here: most of the time there are none
