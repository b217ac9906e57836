// Recursive mutex whose owner inherits the priority of those who wait for it.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "platform/MutexWords.h"

class IServiceObject;

struct ThMutexRec {
    SEM_ID semaphore;
    uint32_t verifier;   // kMutexVerifier while the mutex exists. The second word, for who knows a mutex by it
    MutexWords& words;
    uint8_t orderClass;  // 0: nobody watches it
};
using ThMutex = ThMutexRec*;

// kMemErr: *mutex is null then. The name is for those who look for locks taken in the wrong order.
[[nodiscard]] MgErr ThMutexCreate(ThMutex* mutex, OrNull<const char*> nameOrNone);
// Each does nothing for null. The owner may acquire again, and then releases as often.
void ThMutexAcquire(OrNull<ThMutex> mutex);
void ThMutexRelease(OrNull<ThMutex> mutex);
void ThMutexDestroy(OrNull<ThMutex> mutex);

IServiceObject* ThMutexService();

// What a function does about a mutex that some of its callers have already.
enum LockUse : uint8_t { kLockIsHeld, kTakesLock };

// Holds a mutex, which may be null, until the end of the scope. Where nobody else wants it no function is called.
class ThMutexHolder {
public:
    explicit ThMutexHolder(OrNull<ThMutex> mutex) : m_mutex(mutex)
    {
        if (mutex && (mutex->orderClass || !mutex->words.TakeAtOnce())) [[unlikely]]
            ThMutexAcquire(mutex);
    }
    ThMutexHolder(OrNull<ThMutex> mutex, LockUse use) : ThMutexHolder(use == kTakesLock ? mutex : nullptr) {}
    ~ThMutexHolder()
    {
        if (m_mutex && (m_mutex->orderClass || !m_mutex->words.GiveAtOnce())) [[unlikely]]
            ThMutexRelease(m_mutex);
    }
    ThMutexHolder(const ThMutexHolder&) = delete;
    ThMutexHolder& operator=(const ThMutexHolder&) = delete;

private:
    ThMutex m_mutex;
};
