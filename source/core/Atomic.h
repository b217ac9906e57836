// Atomic operations on aligned 32-bit words. None implies a memory barrier on the target; here all do.
#pragma once
#include "core/MgErr.h"

struct ThMutexRec;

inline int32_t AtomicFetchAdd(int32_t* word, int32_t value) { return __atomic_fetch_add(word, value, __ATOMIC_SEQ_CST); }
inline int32_t AtomicIncrement(int32_t* word) { return AtomicFetchAdd(word, 1) + 1; }   // the new value
inline int32_t AtomicDecrement(int32_t* word) { return AtomicFetchAdd(word, -1) - 1; }  // the new value
inline int32_t AtomicIsNonZero(const int32_t* word) { return __atomic_load_n(word, __ATOMIC_SEQ_CST) != 0; }
inline int32_t AtomicExchangeClear(int32_t* word) { return __atomic_exchange_n(word, 0, __ATOMIC_SEQ_CST); }
inline int32_t AtomicExchangeSet(int32_t* word) { return __atomic_exchange_n(word, 1, __ATOMIC_SEQ_CST); }

// Non-zero when the word held what was expected and now holds the new value.
inline int32_t AtomicCompareExchange(int32_t* word, int32_t newValue, int32_t expected)
{
    return __atomic_compare_exchange_n(word, &expected, newValue, false, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST);
}
// The lock is for processors that cannot do this by themselves; ours can.
inline int32_t AtomicCompareAndSwap(int32_t* word, int32_t newValue, int32_t expected, ThMutexRec* = nullptr)
{
    return AtomicCompareExchange(word, newValue, expected);
}
template <class T> int32_t AtomicCompareAndSwapPtr(T** word, T* newValue, T* expected, ThMutexRec* = nullptr)
{
    return __atomic_compare_exchange_n(word, &expected, newValue, false, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST);
}

// Copies two words under the lock: into shared when write is set, else out of it.
void ProtectedCopy64(uint32_t* local, uint32_t* shared, int32_t write, ThMutexRec* lock);
