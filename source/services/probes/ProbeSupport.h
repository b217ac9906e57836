// Probes are units that show the values on the wires of running units. Wires are called signals here; a diagram numbers them
// from 1.
#pragma once
#include "core/Flags.h"
#include "core/MgErr.h"
#include "core/Types.h"

class DataSpace;
class Gexon;
class TDR;
struct DSHeader;
struct KQParamTable;

enum ProbeFlags : uint8_t { kHasProbes = 1, kKeepsValues = 2 };  // flags of a node
FLAGS(ProbeFlags)

// A probe may be called with more parameters than the value. These return the index of its output that says whether to stop,
// and of the input for the value.
int32_t GetProbeBreakParmIdx(const KQParamTable* table);
int32_t GetProbeValueParmIdx(const KQParamTable* table);

// Whether `unit` is a probe that is attached to another unit of its application. Call on the main thread.
bool IsProbeOfTestSetKQ(OrNull<const Gexon*> unit);
// Attaches a probe to a data space, before the probes it already has. Unless nodeOrNone is 0, the clump of that node, which
// produces the signal, reports its signals from now on. Call on the main thread.
void HookProbe(Gexon* probe, OrNull<DataSpace*> probed, int32_t nodeOrNone, int32_t signal);
// Detaches a probe; clumps that wait for it continue. Does nothing for units that aren't probes. Call on the main thread.
void UnhookProbe(Gexon* probe, uint32_t patienceMs = 0);
// Makes a probe keep values for its panel, which is on another machine and requests them. Call on the main thread.
void MarkProbePanelElements(Gexon* probe);

// Call with the data space's lock held.
bool ListsProbe(OrNull<const DSHeader*> header, const Gexon* probe);
// Returns null if the signal doesn't exist or has no value. The outputs may be null.
void* GetSignalDataPtr(int32_t signal, OrNull<DataSpace*> dataSpace, OrNull<TDR*> type, OrNull<int32_t*> hasSignalFlag);
void* GetAfterProbeDataPtr(int32_t signal, OrNull<DataSpace*> dataSpace);  // the last value that was recorded
