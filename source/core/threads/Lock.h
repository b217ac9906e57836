// The engine's lock: one word long, and as cheap as a std::mutex if no other thread wants it. The thread that holds
// it inherits the priority of the threads that wait for it. Its name identifies it in the check of lock orders
// (docs/locks.md). It works with std::lock_guard and std::unique_lock.
#pragma once
#include "core/threads/LockOrder.h"
#include "platform/WordLocks.h"
#include <algorithm>
#include <mutex>

template <size_t size> struct LockName {
    consteval LockName(const char (&name)[size]) { std::copy_n(name, size, text); }
    char text[size];
};

template <LockName name> class Lock {
public:
    void lock()
    {
        if (gWatchesLockOrder) [[unlikely]]
            NoteLockTaken(Class());
        m_lock.lock();
    }
    bool try_lock()
    {
        const bool taken = m_lock.try_lock();
        if (taken && gWatchesLockOrder) [[unlikely]]
            NoteLockHeld(Class());
        return taken;
    }
    void unlock()
    {
        if (gWatchesLockOrder) [[unlikely]]
            NoteLockGiven(Class());
        m_lock.unlock();
    }

private:
    static uint8_t Class()
    {
        static const uint8_t lockClass = LockOrderClass(name.text);
        return lockClass;
    }

    WordLock m_lock;
};

// Lets threads that hold a lock wait until another thread has changed the data that the lock guards.
class Condition {
public:
    template <class AnyLock, class Test> void wait(std::unique_lock<AnyLock>& lock, Test test)
    {
        while (!test()) {
            const uint32_t changes = m_changes;
            lock.unlock();
            m_changes.wait(changes);
            lock.lock();
        }
    }
    void notify_all()
    {
        ++m_changes;
        m_changes.notify_all();
    }

private:
    std::atomic<uint32_t> m_changes = 0;
};
