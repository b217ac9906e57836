// Locks and events of the library. Their constructors throw std::bad_alloc when memory is exhausted.
#pragma once
#include "core/Types.h"
#include "hyx/osdep/AtomicInt32.h"

struct Semaphore;

namespace fq::hyx::osdep {

// Returns 0, or -1 if the semaphore couldn't be taken in time. A negative timeout waits without limit.
int32_t WaitSemaphore(Semaphore* semaphore, int32_t timeoutTicks);

// A recursive lock: the thread that holds it may enter again, and must leave as often as it entered.
class CriticalSection {
public:
    CriticalSection();
    ~CriticalSection();
    CriticalSection(const CriticalSection&) = delete;
    CriticalSection& operator=(const CriticalSection&) = delete;

    void enter();
    bool tryEnter();  // returns false if another thread holds the lock
    void leave();

    // Names that std::lock_guard and std::unique_lock need.
    void lock() { enter(); }
    bool try_lock() { return tryEnter(); }
    void unlock() { leave(); }

private:
    Semaphore* m_semaphore;
};

// Each set() of an automatic event releases one waiting thread. A manual event, once set, lets all threads
// pass from then on.
class Event {
public:
    explicit Event(bool manualReset = false, bool signalled = false);
    ~Event();
    Event(const Event&) = delete;
    Event& operator=(const Event&) = delete;

    void set();
    void wait();

private:
    Semaphore* m_semaphore;
    bool m_manualReset;
    bool m_signalled;  // only for a manual event; an automatic one uses its semaphore
};

// Allows many readers or one writer. A waiting writer blocks new readers, so a thread that has shared access
// must not request it again. The writer may enter again, but only as a writer.
class ReadWriteLock {
public:
    void lockShared();
    void unlockShared();
    void lockExclusive();
    void unlockExclusive();

    // Names that std::shared_lock and std::lock_guard need.
    void lock_shared() { lockShared(); }
    void unlock_shared() { unlockShared(); }
    void lock() { lockExclusive(); }
    void unlock() { unlockExclusive(); }

private:
    Event m_readersGone;
    AtomicInt32 m_readers;
    CriticalSection m_writer;
    AtomicInt32 m_writers;  // writers inside, and those that wait for the readers to leave
};

}  // namespace fq::hyx::osdep
