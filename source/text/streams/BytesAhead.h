// The bytes that a buffer has ready for reading or filling. This is the fast way for single values,
// of which there may be millions.
#pragma once
#include <algorithm>
#include <cstdint>

template <class Byte> class Ahead {
public:
    bool Has(uint32_t n) const { return n <= Left(); }
    Byte* Next() const { return m_next; }
    Byte* Take(uint32_t n)  // call only if Has(n) is true
    {
        Byte* const data = m_next;
        m_next += n;
        return data;
    }

    // Moves behind a number of at most 8 bytes, if there are enough bytes left.
    bool Step(uint32_t size)
    {
        Byte* const after = m_next + size;
        if (after > m_end)
            return false;
        m_next = after;
        return true;
    }

protected:
    uint32_t Left() const { return uint32_t(m_end - m_next); }

    // Callers that don't know the length pass the greatest possible one, but no block extends
    // beyond the last address. The end is at least one number before that address, so that stepping
    // over a number can't wrap around to 0.
    static Byte* EndOf(Byte* start, uint32_t length)
    {
        return start + std::min(length, UINT32_MAX - uint32_t(sizeof(uint64_t)) - uint32_t(reinterpret_cast<uintptr_t>(start)));
    }

    Byte* m_next = nullptr;
    Byte* m_end = nullptr;  // an end pointer instead of a count, so that only one field changes with each value
};

using BytesAhead = Ahead<const uint8_t>;
using RoomAhead = Ahead<uint8_t>;
