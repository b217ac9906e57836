// Starts the core layer for a folder's test program.
#include "core/AllocTracker.h"
#include "core/Atomic.h"
#include "core/MemoryManager.h"
#include "core/ServiceRegistry.h"
#include "core/ThEvent.h"
#include "core/ThMutex.h"
#include "core/ThThread.h"
#include <cstdlib>

void StartTestServices()
{
    IServiceObject* services[] = {ThEventService(), ThMutexService(), ProtectedAtomicOperationsService(),
                                  MemoryManagerService(), TrackedMallocFreeService(), ThThreadService(), nullptr};
    IServiceRegistry* registry = CreateServiceRegistry(services);
    if (!registry || registry->RunInit())
        abort();
    ThInitStartUpThread();
}

// Until the platform layer brings its own.
#include "platform/Host.h"
__attribute__((weak)) int32_t GetRTMemStats(RTMemStats* stats)
{
    *stats = {1, 2, 3};
    return 0;
}
__attribute__((weak)) int32_t NumLogicalProcessors() { return 1; }
