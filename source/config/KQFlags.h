// The six flag words of a program unit, each a type of its own, so that a bit of one is never tested in another.
//     if (flags & KQPersistFlags1::FromBits(0x20)) ...
#pragma once
#include <cstdint>

template <int kWord> class KQFlagSet {
public:
    constexpr explicit KQFlagSet(uint32_t bits = 0) : m_bits(bits) {}
    static constexpr KQFlagSet FromBits(uint32_t bits) { return KQFlagSet(bits); }
    constexpr uint32_t GetBits() const { return m_bits; }
    static const KQFlagSet kNone, kFirstBit;

    constexpr explicit operator bool() const { return m_bits != 0; }
    constexpr KQFlagSet operator&(KQFlagSet other) const { return KQFlagSet(m_bits & other.m_bits); }
    constexpr KQFlagSet operator|(KQFlagSet other) const { return KQFlagSet(m_bits | other.m_bits); }
    constexpr KQFlagSet operator~() const { return KQFlagSet(~m_bits); }
    constexpr KQFlagSet& operator&=(KQFlagSet other) { return *this = *this & other; }
    constexpr KQFlagSet& operator|=(KQFlagSet other) { return *this = *this | other; }
    constexpr bool operator==(const KQFlagSet&) const = default;

    uint32_t m_bits;  // public, so that flags can be template arguments
};
template <int kWord> inline constexpr KQFlagSet<kWord> KQFlagSet<kWord>::kNone{0};
template <int kWord> inline constexpr KQFlagSet<kWord> KQFlagSet<kWord>::kFirstBit{1};

using KQPersistFlags1 = KQFlagSet<1>;
using KQPersistFlags2 = KQFlagSet<2>;
using KQFlags3 = KQFlagSet<3>;
using KQFlags4 = KQFlagSet<4>;
using KQFlags5 = KQFlagSet<5>;
using KQFlags6 = KQFlagSet<6>;
static_assert(sizeof(KQFlags6) == 4);
