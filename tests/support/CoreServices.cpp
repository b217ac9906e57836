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
