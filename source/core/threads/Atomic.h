// Atomic operations on aligned 32-bit words, signed or unsigned. Each is also a full memory barrier.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include <atomic>
#include <concepts>

struct ThMutexRec;

template <class T> concept AtomicWord = std::integral<T> && sizeof(T) == 4;

// These functions return the previous value.
template <AtomicWord T> T AtomicFetchAdd(T* word, std::type_identity_t<T> delta) { return __atomic_fetch_add(word, delta, __ATOMIC_SEQ_CST); }
template <AtomicWord T> T AtomicExchangeClear(T* word) { return __atomic_exchange_n(word, 0, __ATOMIC_SEQ_CST); }
template <AtomicWord T> T AtomicExchangeSet(T* word) { return __atomic_exchange_n(word, 1, __ATOMIC_SEQ_CST); }

// These functions return the new value.
template <AtomicWord T> T AtomicIncrement(T* word) { return AtomicFetchAdd(word, 1) + 1; }
template <AtomicWord T> T AtomicDecrement(T* word) { return AtomicFetchAdd(word, -1) - 1; }

template <AtomicWord T> int32_t AtomicIsNonZero(const T* word) { return __atomic_load_n(word, __ATOMIC_SEQ_CST) != 0; }

// Writes newValue if the word holds the expected value. Returns non-zero if it was written.
template <AtomicWord T> int32_t AtomicCompareExchange(std::type_identity_t<T> expected, std::type_identity_t<T> newValue, T* word)
{
    return __atomic_compare_exchange_n(word, &expected, newValue, false, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST);
}
// Same as AtomicCompareExchange, but with the order of arguments that most callers use. The lock is for processors
// without this operation, and is unused here.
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

// Copies two words while holding the lock: to `shared` if `write` is true, otherwise from `shared`.
CPP_API void ProtectedCopy64(uint32_t* local, uint32_t* shared, bool write, OrNull<ThMutexRec*> lock);

// Loads with acquire order, using a separate fence: the compiler's own acquiring load stops the processor from
// reading ahead, and makes the emulator leave its translated code.
template <class T> T LoadFirst(const std::atomic<T>& word)
{
    const T value = word.load(std::memory_order_relaxed);
    std::atomic_thread_fence(std::memory_order_acquire);
    return value;
}

class IServiceObject;
IServiceObject* ProtectedAtomicOperationsService();
