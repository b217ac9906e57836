// The profiler. It measures the units of an application from the time a development host starts it until the host stops it.
#pragma once
#include "components/IContextProfiler.h"

class DataSpace;

IContextProfiler* GetKQProfiler();
void DisposeAllProfStatsIfOff();  // Call on the main thread. Does nothing while profiling is on, or while a thread still measures.

extern "C" {

// Called by compiled code for data spaces that it creates at run time.
MgErr InitAllocProfStats(OrNull<DataSpace*> dataSpace);

}
