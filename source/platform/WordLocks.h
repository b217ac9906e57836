// Locks in one word, which is 0 while the lock is free. A thread that finds the lock taken retries briefly, then
// waits; waiting threads get the lock in the order of their priorities. The owner inherits the priority of waiting
// threads. If a waiting task is deleted, it still gets the lock first, since other threads may need what it holds,
// and ends at its next wait.
#pragma once
#include <atomic>
#include <cstdint>

using LockWord = std::atomic<uint32_t>;  // the owner's task id; the lowest bit is set if a thread must be woken

extern constinit thread_local uint32_t gCurrentTaskId;  // 0 in a thread that isn't known as a task yet
void TakeWordSlowly(LockWord& word);
void GiveWordSlowly(LockWord& word);

class WordLock {
public:
    constexpr WordLock() = default;
    WordLock(const WordLock&) = delete;
    WordLock& operator=(const WordLock&) = delete;

    bool try_lock()
    {
        // Uses a separate fence: on this processor an acquiring operation is much slower.
        uint32_t free = 0;
        const uint32_t self = gCurrentTaskId;
        const bool taken = self && m_word.compare_exchange_strong(free, self, std::memory_order_relaxed);
        std::atomic_thread_fence(std::memory_order_acquire);
        return taken;
    }
    void lock()
    {
        if (!try_lock()) [[unlikely]]
            TakeWordSlowly(m_word);
    }
    void unlock()
    {
        uint32_t self = gCurrentTaskId;
        if (!m_word.compare_exchange_strong(self, 0, std::memory_order_release, std::memory_order_relaxed)) [[unlikely]]
            GiveWordSlowly(m_word);
    }

private:
    LockWord m_word = 0;
};

// A lock that its owner may take several times, and must then release as often.
class RecursiveWordLock {
public:
    void lock()
    {
        if (!IsOwn())
            m_lock.lock();
        Enter();
    }
    bool try_lock()
    {
        if (!IsOwn() && !m_lock.try_lock())
            return false;
        Enter();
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
    void Enter()
    {
        m_owner.store(gCurrentTaskId, std::memory_order_relaxed);
        ++m_depth;
    }

    WordLock m_lock;
    std::atomic<uint32_t> m_owner = 0;  // its task id
    uint32_t m_depth = 0;               // how often the owner has taken it
};
