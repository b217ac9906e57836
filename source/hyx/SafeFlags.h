// A set of flags. Sets with different Kinds have different types, so they can't be mixed up.
#pragma once
#include <cstdint>

namespace jqtl {

template <class Kind, class Word>
class SafeFlags {
public:
    constexpr explicit SafeFlags(Word bits) : m_bits(bits) {}
    constexpr explicit operator bool() const { return m_bits != 0; }
    friend constexpr SafeFlags operator&(SafeFlags a, SafeFlags b) { return SafeFlags(a.m_bits & b.m_bits); }

    // Returns the set that contains only this flag; bit 0 is the lowest.
    template <unsigned bit> static const SafeFlags& SafeFlagsGlobal()
    {
        static constexpr SafeFlags flag(Word(1) << bit);
        return flag;
    }

private:
    Word m_bits;
};

}  // namespace jqtl

// Features of the processor. The code that uses them defines the bits.
struct CPUFeatureFlags;
using CPUFeatures = jqtl::SafeFlags<CPUFeatureFlags, unsigned long long>;
