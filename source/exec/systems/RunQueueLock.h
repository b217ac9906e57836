// The lock of a run queue.
#pragma once
#include "core/threads/LockOrder.h"
#include "exec/systems/WordLock.h"

class RunQueueLock {
public:
    void lock()
    {
        // Noted before Lock, which may block.
        if (m_class) [[unlikely]]
            NoteLockTaken(m_class);
        WordLock::Lock(m_state);
    }
    void unlock()
    {
        if (m_class) [[unlikely]]
            NoteLockGiven(m_class);
        WordLock::Unlock(m_state);
    }

private:
    int32_t m_state = WordLock::kFree;
    // Fixed at construction; with 0, lock and unlock skip the calls that note the lock.
    const uint8_t m_class = LockOrderClass("run queue");
};
