// Handmade flattened data: hexadecimal digits, with blanks between fields.
#pragma once
#include "core/memory/MemoryManager.h"
#include <cctype>
#include <string>

inline std::string BytesOf(const char* digits)
{
    std::string bytes;
    // A pair of digits is one step and any other character is skipped. The two digits of a byte
    // must therefore stand together, and a run of digits must have an even length.
    for (; *digits; digits += std::isxdigit(uint8_t(*digits)) ? 2 : 1)
        if (std::isxdigit(uint8_t(*digits)))
            bytes.push_back(char(std::stoi(std::string(digits, 2), nullptr, 16)));
    return bytes;
}

inline std::string DigitsOf(const void* data, uint32_t size)
{
    std::string digits;
    for (const uint8_t *byte = static_cast<const uint8_t*>(data), *end = byte + size; byte < end; ++byte) {
        digits += "0123456789ABCDEF"[*byte >> 4];
        digits += "0123456789ABCDEF"[*byte & 15];
    }
    return digits;
}

// A handle that is made from digits, or filled by the code under test.
struct FlatHandle {
    // Tests pass the address of this member to functions that create the handle. Whatever it holds
    // at the end is disposed of here.
    UHandle h = nullptr;
    FlatHandle() = default;
    explicit FlatHandle(const std::string& bytes) : h(DSNewHandle(bytes.size())) { bytes.copy(reinterpret_cast<char*>(*h), bytes.size()); }
    explicit FlatHandle(const char* digits) : FlatHandle(BytesOf(digits)) {}
    ~FlatHandle() { DSDisposeHandle(h); }
    // A copy would dispose of the same handle a second time.
    FlatHandle(const FlatHandle&) = delete;
    FlatHandle& operator=(const FlatHandle&) = delete;
    // "none" tells a handle that was never made from an empty one, which gives no digits.
    std::string Digits() const { return h ? DigitsOf(*h, DSGetHandleSize(h)) : "none"; }
};
