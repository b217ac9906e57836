// The data spaces of a unit: first the one that runs the unit itself, then, chained behind it, those of its clones. All
// share the code of the first. Main thread.
#pragma once
#include "exec/dataspace/DataSpace.h"

enum DataSpaceInit : int32_t { kInitNewDataSpace = 0, kInitUsedDataSpace = 1 };
// Fills in the header of a unit's data space. Call before any of the data space's code. A used data space keeps its
// locks and its place in the chain. If there is no memory for the locks, the unit becomes bad.
void InitDataSpace(DataSpace* dataSpace, DataSpaceInit mode);
void UpdatePanelFlags(Gexon* unit);  // call after the unit's panel flags have changed
// Makes a data space that has only a header. Returns kMemErr.
[[nodiscard]] MgErr InitMinimalDataSpace(Gexon* unit);
// Waits until no thread uses the data space, then frees it. Also accepts one that was never initialised.
void DisposeDataSpace(DataSpace* dataSpace);
void FreeDataSpaceObject(DataSpace* dataSpace);  // the last step of DisposeDataSpace
