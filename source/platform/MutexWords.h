// Takes and releases a mutex directly while no other task wants it. Code that wraps a mutex in a lock of its own
// saves a call that way.
#pragma once
#include "platform/Semaphores.h"
#include "platform/WordLocks.h"

struct MutexWords {
    std::atomic<uint32_t> state;  // 0, or the owner's task id; the lowest bit is set if a task must be woken on release
    int32_t depth;                // how often its owner has taken it again

    // Don't use these for a mutex with kSemDeleteSafe. If they return false, nothing has changed: call semTake or
    // semGive instead.
    bool TakeAtOnce()
    {
        const uint32_t self = gCurrentTaskId;
        uint32_t owner = 0;
        if (self && state.compare_exchange_strong(owner, self, std::memory_order_relaxed)) {
            std::atomic_thread_fence(std::memory_order_acquire);  // much faster than an acquiring exchange
            return true;
        }
        if (!self || (owner & ~1u) != self)
            return false;
        depth++;  // may only be written by the owner, even with the same value
        return true;
    }
    bool GiveAtOnce()
    {
        uint32_t self = gCurrentTaskId;
        if (!self || (state.load(std::memory_order_relaxed) & ~1u) != self)
            return false;
        if (depth)
            return --depth, true;
        return state.compare_exchange_strong(self, 0, std::memory_order_release, std::memory_order_relaxed);
    }
};

MutexWords& WordsOf(SEM_ID mutex);
