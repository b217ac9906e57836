#include "hyx/BinaryText.h"
#include <algorithm>
#include <vector>

namespace fq::hyx {

static constexpr uint8_t kFirstCharacter = '!';

// Both functions convert three bytes to or from four characters at a time. An incomplete last group has one
// character more than bytes, and its missing bits are 0.

void EncodeBinaryText(String& text, const void* bytes, uint32_t size)
{
    auto from = static_cast<const uint8_t*>(bytes);
    String encoded;
    for (; size; ) {
        uint32_t taken = std::min(size, 3u);
        uint32_t bits = 0;
        for (uint32_t i = 0; i < 3; ++i)
            bits = bits << 8 | (i < taken ? from[i] : 0);
        for (uint32_t i = 0; i <= taken; ++i)
            encoded.append(1, char(kFirstCharacter + (bits >> (18 - 6 * i) & 0x3F)));
        from += taken;
        size -= taken;
    }
    text.swap(encoded);
}

void EncodeBinaryText(String& text, const AutoBuffer& bytes) { EncodeBinaryText(text, bytes.data(), bytes.size()); }

void DecodeBinaryText(AutoBuffer& bytes, const String& text)
{
    std::vector<uint8_t> decoded;
    decoded.reserve(text.size() / 4 * 3 + 2);
    for (const char* from = text.begin(); from != text.end(); ) {
        size_t taken = std::min(text.end() - from, 4);
        uint32_t bits = 0;
        for (size_t i = 0; i < 4; ++i)
            bits = bits << 6 | (i < taken ? (from[i] - kFirstCharacter) & 0x3F : 0);
        for (size_t i = 1; i < taken; ++i)
            decoded.push_back(uint8_t(bits >> (24 - 8 * i)));
        from += taken;
    }
    bytes = AutoBuffer(decoded.data(), uint32_t(decoded.size()));
}

}  // namespace fq::hyx
