#include "core/threads/ThMutex.h"
#include "core/DebugStream.h"
#include "core/ServiceRegistry.h"
#include "core/threads/ThEvent.h"

constexpr uint32_t kMutexVerifier = 0x7874754D;  // while the mutex exists

MgErr ThMutexCreate(ThMutex* mutex, const char* name)
{
    *mutex = new (std::nothrow) ThMutexRec{kMutexVerifier, LockOrderClass(name), {}};
    return *mutex ? kNoErr : kMemErr;
}

void ThMutexAcquire(ThMutex mutex)
{
    if (!mutex)
        return;
    if (mutex->orderClass) [[unlikely]]
        NoteLockTaken(mutex->orderClass);
    mutex->lock.lock();
}

void ThMutexRelease(ThMutex mutex)
{
    if (!mutex)
        return;
    if (!mutex->lock.IsOwn()) [[unlikely]] {
        DBG_REPORT(kDAbort, "PlatformMutex release failed");
        return;
    }
    if (mutex->orderClass) [[unlikely]]
        NoteLockGiven(mutex->orderClass);
    mutex->lock.unlock();
}

void ThMutexDestroy(ThMutex mutex)
{
    if (!mutex)
        return;
    if (mutex->verifier != kMutexVerifier) {
        DBG_REPORT(kDWarn, "bad mutex verifier in ThMutexDestroy");
        return;
    }
    mutex->verifier = 0;
    delete mutex;
}

IServiceObject* ThMutexService()
{
    static BasicService service("ThMutex", {ThEventService()});
    return &service;
}
