// How busy the engine keeps the processors. Off until the monitor is started.
#pragma once
#include <cstdint>

void CPULoadMonitorInit();
void CPULoadMonitorUnInit();

// Shares of all processors' time since the last call, in percent; all 0 while the monitor is off. The system here
// does not tell priorities apart, so whatever the engine used counts as normal.
struct CPUUsage {
    double idle, low, normal, high, timeCritical;
};
void ThreadTimeGetPrioritizedCPUUsage(CPUUsage* usage);
