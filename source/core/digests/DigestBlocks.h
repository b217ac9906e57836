// Cuts and pads messages, in the way that MD5 and SHA-256 share. Only their source files include this.
#pragma once
#include <cstdint>
#include <cstring>

// Calls transformBlock(block) for each block of 64 bytes. The message is followed by a 1 bit, zero bits and
// lengthField, whose bytes end the last block unchanged.
template <class Transform>
void ForEachPaddedBlock(const void* data, uint32_t size, uint64_t lengthField, Transform transformBlock)
{
    auto* bytes = static_cast<const uint8_t*>(data);
    uint32_t whole = size / 64 * 64;
    for (uint32_t at = 0; at < whole; at += 64)
        transformBlock(bytes + at);

    uint8_t tail[128] = {};
    uint32_t rest = size - whole;
    if (rest)
        std::memcpy(tail, bytes + whole, rest);
    tail[rest] = 0x80;
    uint32_t length = rest + 1 + sizeof lengthField <= 64 ? 64 : 128;
    std::memcpy(tail + length - sizeof lengthField, &lengthField, sizeof lengthField);
    for (uint32_t at = 0; at < length; at += 64)
        transformBlock(tail + at);
}
