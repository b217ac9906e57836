// Recursive mutex whose owner inherits the priority of those who wait for it.
#pragma once
#include "core/MgErr.h"
#include "platform/MutexWords.h"

class IServiceObject;

struct ThMutexRec {
    SEM_ID semaphore;
    MutexWords& words;
    uint32_t verifier;    // kMutexVerifier while the mutex exists
    uint8_t orderClass;   // 0: nobody watches it
};
using ThMutex = ThMutexRec*;

// kMemErr: *mutex is null then. The name is for those who look for locks taken in the wrong order.
[[nodiscard]] MgErr ThMutexCreate(ThMutex* mutex, const char* name);
// Each does nothing for null. The owner may acquire again, and then releases as often.
void ThMutexAcquire(ThMutex mutex);
void ThMutexRelease(ThMutex mutex);
void ThMutexDestroy(ThMutex mutex);

// Where nobody else wants it no function is called.
void AcquireWatchedOrTaken(ThMutex mutex);
void ReleaseWatchedOrWanted(ThMutex mutex);
inline void ThMutexAcquire(ThMutex mutex)
{
    if (mutex && (mutex->orderClass || !mutex->words.TakeAtOnce())) [[unlikely]]
        AcquireWatchedOrTaken(mutex);
}
inline void ThMutexRelease(ThMutex mutex)
{
    if (mutex && (mutex->orderClass || !mutex->words.GiveAtOnce())) [[unlikely]]
        ReleaseWatchedOrWanted(mutex);
}

IServiceObject* ThMutexService();

// Holds a mutex, which may be null, until the end of the scope.
class ThMutexHolder {
public:
    explicit ThMutexHolder(ThMutex mutex) : m_mutex(mutex) { ThMutexAcquire(mutex); }
    ~ThMutexHolder() { ThMutexRelease(m_mutex); }
    ThMutexHolder(const ThMutexHolder&) = delete;
    ThMutexHolder& operator=(const ThMutexHolder&) = delete;

private:
    ThMutex m_mutex;
};
