/*
 * Passes the shared processor description on to compiled programs as plain numbers. The functions
 * for the hierarchy and the caches get one description that stands for all processors, and fall
 * back to 1 for counts of processors and 0 for caches where there is none.
 */
#include "config/CPURoutines.h"
#include "config/CPUInformation.h"
#include "core/DebugStream.h"
#include <atomic>

// Returns one description for all processors, and reports once if they differ.
static const CpuDescription* DescribeCPUs(const char* report)
{
    static std::atomic<bool> checkedCPUSymmetry = false;
    const CPUInformation& info = *GetDefCPUInfo();
    // The exchange lets only the first caller compare the processors, whichever function it comes
    // from, so a report carries that caller's text.
    if (!checkedCPUSymmetry.exchange(true))
        if (const MachineDescription* const machine = info.GetMachineDescription(); machine && !machine->AllCpusAlike())
            DBG_REPORT(kDWarnInternal, report);
    return info.GetCPUDescription(kEveryCpu);
}

template <class T> static void Store(T* output, T value)
{
    if (output)
        *output = value;
}

void JQProcessorHierarchy(OrNull<uint32_t*> total, OrNull<uint32_t*> packages, OrNull<uint32_t*> coresOfPackage, OrNull<uint32_t*> threadsOfCore)
{
    const CpuDescription* const cpu = DescribeCPUs("JQProcessorHierarchy: CPUs are not symmetric");
    const uint32_t count = GetDefCPUInfo()->NumCPUPackages();
    const uint32_t cores = cpu ? cpu->coresPerPackage : 1, threads = cpu ? cpu->threadsPerCore : 1;
    Store(packages, count);
    Store(coresOfPackage, cores);
    Store(threadsOfCore, threads);
    // For example, 2 packages with 4 cores of 2 threads each give 2 * 4 * 2 = 16.
    Store(total, cpu ? count * cores * threads : 1);
}

int32_t JQCurrProcessorID() { return CurrProcessorID(0); }

void JQDataCacheSizesForLevel(uint32_t levelNumber, OrNull<uint32_t*> size, OrNull<uint32_t*> lineSize)
{
    constexpr uint32_t kHighestLevel = 3;
    // A level above 3 isn't looked up at all, and gives 0 for both outputs, like a missing cache.
    const CpuDescription* const cpu = levelNumber <= kHighestLevel ? DescribeCPUs("CPUs are not symmetric") : nullptr;
    const CacheDescription* const cache = cpu ? cpu->Cache(levelNumber) : nullptr;
    Store(size, cache ? uint32_t(cache->size) : 0);
    Store(lineSize, cache ? cache->lineSize : 0);
}

uint32_t JQNumCacheLevels()
{
    const CpuDescription* const cpu = DescribeCPUs("CPUs are not symmetric");
    uint32_t level = 0;
    // Counts from level 1 up to the first level that is missing or has size 0. With levels 1 and 2
    // present the loop ends with 2; a level beyond a gap isn't counted.
    for (const CacheDescription* cache; cpu && (cache = cpu->Cache(level + 1)) && cache->size; level++) {
    }
    return level;
}
