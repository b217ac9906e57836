// A set of flags that cannot be mixed up with another kind's.
#pragma once
#include <cstdint>

namespace jqtl {

template <class Kind, class Word>
class SafeFlags {
public:
    constexpr explicit SafeFlags(Word bits) : m_bits(bits) {}
    constexpr explicit operator bool() const { return m_bits != 0; }
    friend constexpr SafeFlags operator&(SafeFlags a, SafeFlags b) { return SafeFlags(a.m_bits & b.m_bits); }

    // The set of one flag; 0 is the lowest bit.
    template <unsigned bit> static const SafeFlags& SafeFlagsGlobal()
    {
        static constexpr SafeFlags flag(Word(1) << bit);
        return flag;
    }

private:
    Word m_bits;
};

}  // namespace jqtl

// What the processor can do; its users name the bits.
struct CPUFeatureFlags;
using CPUFeatures = jqtl::SafeFlags<CPUFeatureFlags, unsigned long long>;
