// A word that several threads read and write. Accesses aren't ordered relative to other memory;
// code that needs an order must add a fence. An ordered operation on this processor can take longer
// than a whole clump.
#pragma once
#include <atomic>

template <class T> class Shared {
public:
    constexpr Shared(T value = T()) : m_value(value) {}
    T Get() const { return m_value.load(std::memory_order_relaxed); }
    operator T() const { return Get(); }
    T operator->() const { return Get(); }
    T operator=(T value)
    {
        m_value.store(value, std::memory_order_relaxed);
        return value;
    }
    T Exchange(T value) { return m_value.exchange(value, std::memory_order_relaxed); }
    bool Replace(T old, T value) { return m_value.compare_exchange_strong(old, value, std::memory_order_relaxed); }

private:
    std::atomic<T> m_value;
};
