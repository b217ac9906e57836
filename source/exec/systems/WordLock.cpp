/*
 * Takes a contended lock by spinning a hundred times at most, then sleeping.
 */
#include "exec/systems/WordLock.h"

void WordLock::LockSlowly(int32_t& word)
{
    constexpr int32_t kSpins = 100;
    const std::atomic_ref state(word);
    for (int32_t i = 0; i < kSpins; i++)
        if (state.load(std::memory_order_relaxed) == kFree && TryLock(word))
            return;
    // The mark stays even on success, so the next Unlock wakes another sleeper.
    while (state.exchange(kWaitedFor, std::memory_order_relaxed) != kFree)
        state.wait(kWaitedFor, std::memory_order_relaxed);
    std::atomic_thread_fence(std::memory_order_acquire);
}
