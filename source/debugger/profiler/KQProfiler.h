// The profiler: measures the units of an application from when a development host asks until it stops.
#pragma once
#include "components/IContextProfiler.h"

class DataSpace;

IContextProfiler* GetKQProfiler();
void DisposeAllProfStatsIfOff();  // once no thread measures any more. Main thread

extern "C" {

// What compiled code calls for data spaces that it makes while it runs.
MgErr InitAllocProfStats(OrNull<DataSpace*> dataSpace);

}
