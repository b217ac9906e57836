// Recursive mutex. Its owner inherits the priority of the threads that wait for it.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "platform/MutexWords.h"

class IServiceObject;

struct ThMutexRec {
    SEM_ID semaphore;
    // kMutexVerifier while the mutex exists. It must remain the second word, because other code recognises a mutex by
    // it.
    uint32_t verifier;
    MutexWords& words;
    uint8_t orderClass;  // class for the check of lock orders; 0: not checked
};
using ThMutex = ThMutexRec*;

// Returns kMemErr and sets *mutex to null if memory is exhausted. The name is used by the check for locks that are
// taken in the wrong order.
[[nodiscard]] MgErr ThMutexCreate(ThMutex* mutex, OrNull<const char*> nameOrNone);
// These functions do nothing for null. The owner may acquire the mutex again, and must release it as often as it
// acquired it.
void ThMutexAcquire(OrNull<ThMutex> mutex);
void ThMutexRelease(OrNull<ThMutex> mutex);
void ThMutexDestroy(OrNull<ThMutex> mutex);

IServiceObject* ThMutexService();

// Tells a function whether its caller already holds the mutex, or whether the function has to take it.
enum LockUse : uint8_t { kLockIsHeld, kTakesLock };

// Holds a mutex, which may be null, until the end of the scope. If no other thread uses the mutex, this takes no
// function call.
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
