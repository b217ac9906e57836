// Probes on the wires of running units: units that show what flows there. A diagram numbers its wires, the signals, from 1.
#pragma once
#include "core/Flags.h"
#include "core/MgErr.h"
#include "core/Types.h"

class DataSpace;
class Gexon;
class TDR;
struct DSHeader;
struct KQParamTable;

enum ProbeFlags : uint8_t { kHasProbes = 1, kKeepsValues = 2 };  // of a node
FLAGS(ProbeFlags)

// Of a probe that is called with more than the value: the terminals of its value, and of its answer whether to stop there.
int32_t GetProbeBreakParmIdx(const KQParamTable* table);
int32_t GetProbeValueParmIdx(const KQParamTable* table);

// Whether the unit, of the kind of probes, hangs on another one of its application. Main thread, as the next three.
bool IsProbeOfTestSetKQ(OrNull<const Gexon*> unit);
// Puts a probe in front of those that the data space has; the clump, unless it is 0, reports its signals from now on. A clump is known
// by the node that brings the signal.
void HookProbe(Gexon* probe, OrNull<DataSpace*> probed, int32_t nodeOrNone, int32_t signal);
void UnhookProbe(Gexon* probe);  // what waits for it goes on. Units that are no probes stay as they are
// Makes a probe keep values for its panel, which lies elsewhere and asks for them.
void MarkProbePanelElements(Gexon* probe);

// Under the data space's lock.
bool ListsProbe(OrNull<const DSHeader*> header, const Gexon* probe);
// Null: there is no such signal, or no value of it. The outputs may be null.
void* GetSignalDataPtr(int32_t signal, OrNull<DataSpace*> dataSpace, OrNull<TDR*> type, OrNull<int32_t*> hasSignalFlag);
void* GetAfterProbeDataPtr(int32_t signal, OrNull<DataSpace*> dataSpace);  // the last value that was kept
