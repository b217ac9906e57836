// The engine's lock: one word long, and as cheap as a std::mutex where nobody else wants it. Whoever has one inherits the
// priority of those who wait for it. Its name tells the watcher of lock orders which one it is (docs/locks.md).
// std::lock_guard and std::unique_lock take it.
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

// Lets threads that have a lock wait until others have changed what it guards.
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
