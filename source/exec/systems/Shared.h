// A word that several threads read and write without any order between it and other memory: who needs one adds a
// fence. An ordered operation would cost this processor more than a whole clump may.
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
