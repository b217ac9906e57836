// What a mutex is taken and given by while nobody else wants it. Who has a lock of his own around a mutex does so without a call.
#pragma once
#include "platform/Semaphores.h"
#include "platform/WordLocks.h"

struct MutexWords {
    std::atomic<uint32_t> state;  // 0, or the owner's task id; with the lowest bit, whoever gives it has to wake a task
    int32_t depth;                // how often its owner took it again

    // Not for a mutex with kSemDeleteSafe. False: nothing has happened, and semTake or semGive does it.
    bool TakeAtOnce()
    {
        const uint32_t self = gCurrentTaskId;
        uint32_t owner = 0;
        if (self && state.compare_exchange_strong(owner, self, std::memory_order_relaxed)) {
            std::atomic_thread_fence(std::memory_order_acquire);  // far cheaper than an acquiring exchange
            return true;
        }
        if (!self || (owner & ~1u) != self)
            return false;
        depth++;  // only its owner may even write what was there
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
