#include "core/threads/Atomic.h"
#include "core/ServiceRegistry.h"
#include "core/Types.h"
#include "core/threads/ThMutex.h"
#include <algorithm>

void ProtectedCopy64(uint32_t* local, uint32_t* shared, bool write, OrNull<ThMutex> lock)
{
    ThMutexHolder holder(lock);
    std::copy_n(write ? local : shared, 2, write ? shared : local);
}

IServiceObject* ProtectedAtomicOperationsService()
{
    static BasicService service("ProtectedAtomicOperations", {ThMutexService()});
    return &service;
}
