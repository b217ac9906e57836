// The lock of a run queue: one word. Whoever finds it taken spins for a moment, since it is held for some ten
// instructions, and then waits.
#pragma once
#include "core/threads/LockOrder.h"
#include <atomic>

class RunQueueLock {
public:
    void lock()
    {
        if (m_class) [[unlikely]]
            NoteLockTaken(m_class);
        if (!TryLock()) [[unlikely]]
            LockSlowly();
    }
    void unlock()
    {
        if (m_class) [[unlikely]]
            NoteLockGiven(m_class);
        if (m_state.exchange(kFree, std::memory_order_release) == kWaitedFor) [[unlikely]]
            m_state.notify_one();
    }

private:
    enum : int32_t { kFree, kTaken, kWaitedFor };
    bool TryLock()
    {
        // A fence of its own: the processor orders an acquiring operation by a far dearer instruction.
        int32_t free = kFree;
        bool taken = m_state.compare_exchange_weak(free, kTaken, std::memory_order_relaxed);
        std::atomic_thread_fence(std::memory_order_acquire);
        return taken;
    }
    void LockSlowly();

    std::atomic<int32_t> m_state = kFree;
    const uint8_t m_class = LockOrderClass("run queue");
};
