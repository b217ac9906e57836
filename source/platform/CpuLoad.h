// Measures how much processor time the engine uses. Off until CPULoadMonitorInit is called.
#pragma once
#include <cstdint>

void CPULoadMonitorInit();
void CPULoadMonitorUnInit();

// Shares of the time of all processors since the last call, in percent; all 0 while the monitor is off. This
// system doesn't report the time by priority, so all time used by the engine counts as normal.
struct CPUUsage {
    double idle, low, normal, high, timeCritical;
};
void ThreadTimeGetPrioritizedCPUUsage(CPUUsage* usage);
