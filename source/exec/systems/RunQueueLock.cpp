/*
 * Spins briefly for a taken lock, then sleeps until its word changes.
 */
#include "exec/systems/RunQueueLock.h"

void RunQueueLock::LockSlowly()
{
    constexpr int32_t kSpins = 100;
    for (int32_t i = 0; i < kSpins; i++)
        if (m_state.load(std::memory_order_relaxed) == kFree && TryLock())
            return;
    // The taker leaves kWaitedFor behind, as others may still sleep.
    while (m_state.exchange(kWaitedFor, std::memory_order_relaxed) != kFree)
        m_state.wait(kWaitedFor, std::memory_order_relaxed);
    std::atomic_thread_fence(std::memory_order_acquire);
}
