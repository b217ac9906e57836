// An integer that several threads may change at once. Every operation is a full memory barrier.
#pragma once
#include <atomic>
#include <cstdint>

namespace fq::hyx::osdep {

class AtomicInt32 {
public:
    explicit AtomicInt32(int32_t value = 0) : m_value(value) {}

    void set(int32_t value) { m_value = value; }
    int32_t get() const { return m_value; }
    int32_t increment() { return ++m_value; }  // returns the new value, as decrement does
    int32_t decrement() { return --m_value; }
    bool isGreaterThan(int32_t limit) const { return m_value > limit; }
    // Stores the value if the old one is the expected one. Returns the old value in both cases.
    int32_t compareExchange(int32_t expected, int32_t value)
    {
        m_value.compare_exchange_strong(expected, value);
        return expected;
    }

private:
    std::atomic<int32_t> m_value;
};
static_assert(sizeof(AtomicInt32) == 4);

}  // namespace fq::hyx::osdep
