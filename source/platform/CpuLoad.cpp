/*
 * Compares the processor time of the whole process with what all processors could have given since
 * the last reading. Each reading starts the next interval, so all callers share one interval, kept
 * consistent by the lock.
 */
#include "platform/CpuLoad.h"
#include "platform/Host.h"
#include "platform/WordLocks.h"
#include <algorithm>
#include <mutex>
#include <time.h>

struct UsedTime {
    double elapsed, busy;  // seconds
};

static double Seconds(clockid_t clock)
{
    timespec time = {};
    ::clock_gettime(clock, &time);
    return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
}

static UsedTime Now() { return {Seconds(CLOCK_MONOTONIC), Seconds(CLOCK_PROCESS_CPUTIME_ID)}; }

static constinit WordLock gLoadLock;
static constinit bool gOn = false;
static constinit UsedTime gLast = {};

void CPULoadMonitorInit()
{
    std::lock_guard lock(gLoadLock);
    gOn = true;
    gLast = Now();
}

void CPULoadMonitorUnInit()
{
    std::lock_guard lock(gLoadLock);
    gOn = false;
}

void ThreadTimeGetPrioritizedCPUUsage(CPUUsage* usage)
{
    *usage = {};
    std::lock_guard lock(gLoadLock);
    if (!gOn)
        return;
    const UsedTime now = Now();
    const double available = (now.elapsed - gLast.elapsed) * std::max(1, NumLogicalProcessors());
    // With 4 processors, 2 seconds elapsed and 1 second busy, this gives 1 / 8 * 100 = 12.5. No
    // elapsed time gives 0.
    usage->normal = available > 0 ? std::clamp((now.busy - gLast.busy) / available * 100, 0.0, 100.0) : 0;
    usage->idle = 100 - usage->normal;
    gLast = now;
}
