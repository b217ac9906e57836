// Atomic operations on aligned 32-bit words, signed or unsigned. Each is also a full memory barrier.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include <atomic>
#include <concepts>

struct ThMutexRec;

template <class T> concept AtomicWord = std::integral<T> && sizeof(T) == 4;

// These return the previous value.
template <AtomicWord T> T AtomicFetchAdd(T* word, std::type_identity_t<T> delta) { return __atomic_fetch_add(word, delta, __ATOMIC_SEQ_CST); }
template <AtomicWord T> T AtomicExchangeClear(T* word) { return __atomic_exchange_n(word, 0, __ATOMIC_SEQ_CST); }
template <AtomicWord T> T AtomicExchangeSet(T* word) { return __atomic_exchange_n(word, 1, __ATOMIC_SEQ_CST); }

// These return the new value.
template <AtomicWord T> T AtomicIncrement(T* word) { return AtomicFetchAdd(word, 1) + 1; }
template <AtomicWord T> T AtomicDecrement(T* word) { return AtomicFetchAdd(word, -1) - 1; }

template <AtomicWord T> int32_t AtomicIsNonZero(const T* word) { return __atomic_load_n(word, __ATOMIC_SEQ_CST) != 0; }

// Non-zero when the word held what was expected and now holds the new value.
template <AtomicWord T> int32_t AtomicCompareExchange(std::type_identity_t<T> expected, std::type_identity_t<T> newValue, T* word)
{
    return __atomic_compare_exchange_n(word, &expected, newValue, false, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST);
}
// The same in the order that callers outside the lock layer use. The lock is for processors
// that cannot do this by themselves; ours can.
template <AtomicWord T> int32_t AtomicCompareAndSwap(T* word, std::type_identity_t<T> newValue, std::type_identity_t<T> expected,
                                                     OrNull<ThMutexRec*> unused = nullptr)
{
    return AtomicCompareExchange(expected, newValue, word);
}
template <class T> int32_t AtomicCompareAndSwapPtr(T** word, OrNull<std::type_identity_t<T>*> newValue, OrNull<std::type_identity_t<T>*> expected,
                                                   OrNull<ThMutexRec*> unused = nullptr)
{
    return __atomic_compare_exchange_n(word, &expected, newValue, false, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST);
}

// Copies two words under the lock: into shared when write is set, else out of it.
OUTSIDE_API void ProtectedCopy64(uint32_t* local, uint32_t* shared, bool write, OrNull<ThMutexRec*> lock);

// An acquiring load with a fence of its own: the compiler's form ends the processor's look-ahead, and takes the emulator out of its
// translated code.
template <class T> T LoadFirst(const std::atomic<T>& word)
{
    const T value = word.load(std::memory_order_relaxed);
    std::atomic_thread_fence(std::memory_order_acquire);
    return value;
}

class IServiceObject;
IServiceObject* ProtectedAtomicOperationsService();
