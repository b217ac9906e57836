// Arithmetic on sizes that throws instead of wrapping. The library computes every length and byte count with
// it.
#pragma once
#include <cstdint>

namespace fq::hyx {

// Each operation throws exception::OutOfRange if the exact result needs more than 32 bits.
class SafeInteger {
public:
    constexpr SafeInteger(uint32_t value) : m_value(value) {}
    constexpr uint32_t value() const { return m_value; }

    constexpr SafeInteger operator+(uint32_t other) const
    {
        uint32_t sum = 0;
        if (__builtin_add_overflow(m_value, other, &sum))
            ThrowOverflow(122);
        return sum;
    }
    constexpr SafeInteger operator*(uint32_t other) const
    {
        uint32_t product = 0;
        if (__builtin_mul_overflow(m_value, other, &product))
            ThrowOverflow(160);
        return product;
    }
    constexpr SafeInteger Twice() const  // converts a count of wide characters to bytes
    {
        if (m_value > UINT32_MAX / 2)
            ThrowOverflow(191);
        return m_value * 2;
    }

private:
    // The number identifies the failed check in error reports. It doesn't change when the code moves.
    [[noreturn]] static void ThrowOverflow(int32_t line);

    uint32_t m_value;
};

}  // namespace fq::hyx
