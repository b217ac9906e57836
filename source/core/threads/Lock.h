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

// Its owner may take it again, and then gives it back as often.
template <LockName name> class RecursiveLock {
public:
    void lock()
    {
        if (!IsOwn()) {
            m_lock.lock();
            m_owner.store(gCurrentTaskId, std::memory_order_relaxed);
        }
        ++m_depth;
    }
    bool try_lock()
    {
        if (!IsOwn()) {
            if (!m_lock.try_lock())
                return false;
            m_owner.store(gCurrentTaskId, std::memory_order_relaxed);
        }
        ++m_depth;
        return true;
    }
    void unlock()
    {
        if (--m_depth)
            return;
        m_owner.store(0, std::memory_order_relaxed);
        m_lock.unlock();
    }

private:
    bool IsOwn() const { return gCurrentTaskId && m_owner.load(std::memory_order_relaxed) == gCurrentTaskId; }

    Lock<name> m_lock;
    std::atomic<uint32_t> m_owner = 0;  // its task id
    uint32_t m_depth = 0;               // the owner's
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
