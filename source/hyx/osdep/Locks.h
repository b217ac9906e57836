// Locks and events of the library. Making one throws std::bad_alloc when memory is exhausted.
#pragma once
#include "core/Types.h"
#include "hyx/osdep/AtomicInt32.h"

struct Semaphore;

namespace fq::hyx::osdep {

// 0, or -1 when the semaphore was not taken in time. A negative time has no limit.
int32_t WaitSemaphore(OrNull<Semaphore*> semaphore, int32_t timeoutTicks);

// A lock that its owner may enter again; he leaves it as often.
class CriticalSection {
public:
    CriticalSection();
    ~CriticalSection();
    CriticalSection(const CriticalSection&) = delete;
    CriticalSection& operator=(const CriticalSection&) = delete;

    void enter();
    bool tryEnter();  // false: another thread is inside
    void leave();

    // So that std::lock_guard and std::unique_lock take it.
    void lock() { enter(); }
    bool try_lock() { return tryEnter(); }
    void unlock() { leave(); }

private:
    Semaphore* m_semaphore;
};

// An automatic event lets one waiter through for each set, a manual one everybody from then on.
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
    bool m_signalled;  // of a manual event; an automatic one keeps that in its semaphore
};

// Many readers or one writer. A waiting writer holds new readers back, so a thread that is inside must not
// ask for shared access again; the writer may only enter once more as a writer.
class ReadWriteLock {
public:
    void lockShared();
    void unlockShared();
    void lockExclusive();
    void unlockExclusive();

    // So that std::shared_lock and std::lock_guard take it.
    void lock_shared() { lockShared(); }
    void unlock_shared() { unlockShared(); }
    void lock() { lockExclusive(); }
    void unlock() { unlockExclusive(); }

private:
    Event m_readersGone;
    AtomicInt32 m_readers;
    CriticalSection m_writer;
    AtomicInt32 m_writers;  // inside or waiting for the readers
};

}  // namespace fq::hyx::osdep
