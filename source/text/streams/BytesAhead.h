// The bytes that a buffer has ready, to be read or to be filled: the short way for single values, of which there are millions.
#pragma once
#include <algorithm>
#include <cstdint>

template <class Byte> class Ahead {
public:
    bool Has(uint32_t n) const { return n <= Left(); }
    Byte* Next() const { return m_next; }
    Byte* Take(uint32_t n)  // only what it has
    {
        Byte* const data = m_next;
        m_next += n;
        return data;
    }

    // Passes over a number of at most 8 bytes if it is there.
    bool Step(uint32_t size)  // size: up to 8
    {
        Byte* const after = m_next + size;
        if (after > m_end)
            return false;
        m_next = after;
        return true;
    }

protected:
    uint32_t Left() const { return uint32_t(m_end - m_next); }

    // Who doesn't know the length names the greatest, but no block goes on behind the last address. A number fits in between, so
    // that stepping over one never begins anew at 0.
    static Byte* EndOf(Byte* start, uint32_t length)
    {
        return start + std::min(length, UINT32_MAX - uint32_t(sizeof(uint64_t)) - uint32_t(reinterpret_cast<uintptr_t>(start)));
    }

    Byte* m_next = nullptr;
    Byte* m_end = nullptr;  // one pointer changes for each value, not a count beside it
};

using BytesAhead = Ahead<const uint8_t>;
using RoomAhead = Ahead<uint8_t>;
