// The data spaces of a unit: the one that runs it, and behind that, chained, those of its clones. All share the code of
// the first. Main thread.
#pragma once
#include "exec/dataspace/DataSpace.h"

enum DataSpaceInit : int32_t { kInitNewDataSpace = 0, kInitUsedDataSpace = 1 };
// Fills in the header of a unit's new data space, before its code is asked to do anything. A used one
// keeps its locks and its place in the chain. Without memory for the locks the unit is bad.
void InitDataSpace(DataSpace* dataSpace, DataSpaceInit mode);
void UpdatePanelFlags(Gexon* unit);  // after a change of what the unit's flags say of its panel
// A data space with nothing but its header. kMemErr.
[[nodiscard]] MgErr InitMinimalDataSpace(Gexon* unit);
// Waits until no thread uses it. One that was never initialised may be disposed of, too.
void DisposeDataSpace(DataSpace* dataSpace);
void FreeDataSpaceObject(DataSpace* dataSpace);  // the last step of it
