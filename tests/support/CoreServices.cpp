// Starts the core layer for a folder's test program.
#include "core/memory/AllocTracker.h"
#include "core/threads/Atomic.h"
#include "core/memory/MemoryManager.h"
#include "core/ServiceRegistry.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThMutex.h"
#include "core/threads/ThThread.h"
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
