// A lock in one word of a record. Whoever finds it taken spins for a moment, since it is held for some ten instructions,
// and then waits. The word is 0 while nobody has it.
#pragma once
#include <atomic>
#include <cstdint>

namespace WordLock {

enum : int32_t { kFree, kTaken, kWaitedFor };

inline bool TryLock(int32_t& word)
{
    // A fence of its own: the processor orders an acquiring operation by a far dearer instruction.
    int32_t free = kFree;
    const bool taken = std::atomic_ref(word).compare_exchange_weak(free, kTaken, std::memory_order_relaxed);
    std::atomic_thread_fence(std::memory_order_acquire);
    return taken;
}
void LockSlowly(int32_t& word);
inline void Lock(int32_t& word)
{
    if (!TryLock(word)) [[unlikely]]
        LockSlowly(word);
}
inline void Unlock(int32_t& word)
{
    if (std::atomic_ref(word).exchange(kFree, std::memory_order_release) == kWaitedFor) [[unlikely]]
        std::atomic_ref(word).notify_one();
}

}
