#include "core/threads/ThMutex.h"
#include "core/DebugStream.h"
#include "core/threads/LockOrder.h"
#include "core/ServiceRegistry.h"
#include "core/threads/ThEvent.h"

constexpr uint32_t kMutexVerifier = 0x7874754D;

MgErr ThMutexCreate(ThMutex* mutex, OrNull<const char*> nameOrNone)
{
    SEM_ID semaphore = semMCreate(kSemQueuePriority | kSemInversionSafe);
    *mutex = semaphore ? new (std::nothrow) ThMutexRec{semaphore, kMutexVerifier, WordsOf(semaphore), LockOrderClass(nameOrNone)} : nullptr;
    if (*mutex)
        return kNoErr;
    if (semaphore)
        semDelete(semaphore);
    return kMemErr;
}

void ThMutexAcquire(OrNull<ThMutex> mutex)
{
    if (!mutex)
        return;
    if (mutex->orderClass)
        NoteLockTaken(mutex->orderClass);
    if (!mutex->words.TakeAtOnce() && semTake(mutex->semaphore, kWaitForever))
        DBG_REPORT(kDAbort, "PlatformMutex acquire failed");
}

void ThMutexRelease(OrNull<ThMutex> mutex)
{
    if (!mutex)
        return;
    if (mutex->orderClass)
        NoteLockGiven(mutex->orderClass);
    if (!mutex->words.GiveAtOnce() && semGive(mutex->semaphore))
        DBG_REPORT(kDAbort, "PlatformMutex release failed");
}

void ThMutexDestroy(OrNull<ThMutex> mutex)
{
    if (!mutex)
        return;
    if (mutex->verifier != kMutexVerifier) {
        DBG_REPORT(kDWarn, "bad mutex verifier in ThMutexDestroy");
        return;
    }
    if (semDelete(mutex->semaphore))
        DBG_REPORT(kDWarn, "DestroyPlatformMutex failed");
    mutex->verifier = 0;
    delete mutex;
}

IServiceObject* ThMutexService()
{
    static BasicService service("ThMutex", {ThEventService()});
    return &service;
}
