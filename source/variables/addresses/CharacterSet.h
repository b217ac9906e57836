// A set of ASCII characters. It searches a text for all of them in a single pass.
#pragma once
#include <algorithm>
#include <array>
#include <string_view>

namespace fq::variable {

class CharacterSet {
public:
    constexpr explicit CharacterSet(std::u16string_view asciiCharacters)
    {
        for (const char16_t c : asciiCharacters)
            m_has[c] = true;
    }
    constexpr bool Has(char16_t c) const { return c < m_has.size() && m_has[c]; }
    bool HasAnyOf(std::u16string_view text) const
    {
        return std::ranges::any_of(text, [this](char16_t c) { return Has(c); });
    }

private:
    std::array<bool, 0x80> m_has{};
};

}  // namespace fq::variable
