// Short ways to make and to read the engine's strings in tests.
#pragma once
#include "core/memory/MemoryManager.h"
#include <cstring>
#include <string>
#include <string_view>

// A Pascal string in a buffer of its own: PText("abc").
struct PText {
    uint8_t bytes[256] = {};
    PText(std::string_view text = "")
    {
        bytes[0] = uint8_t(text.size());
        memcpy(bytes + 1, text.data(), bytes[0]);
    }
    operator PStr() { return bytes; }
    operator ConstPStr() const { return bytes; }
    std::string Str() const { return std::string(bytes + 1, bytes + 1 + bytes[0]); }
};

// A handle variable that holds a long string or null. The string is released with the object.
struct LText {
    LStrHandle h = nullptr;
    LText() = default;
    LText(std::string_view text) : h(reinterpret_cast<LStrHandle>(DSNewHandle(kLStrHeader + uint32_t(text.size()))))
    {
        (*h)->cnt = int32_t(text.size());
        memcpy((*h)->str, text.data(), text.size());
    }
    ~LText() { DSDisposeHandle(h); }
    LText(const LText&) = delete;
    LText& operator=(const LText&) = delete;
    std::string Str() const { return h ? std::string((*h)->str, (*h)->str + (*h)->cnt) : std::string(); }
    // Returns whether the handle is exactly as large as its text.
    bool IsTight() const { return h && DSGetHandleSize(h) == kLStrHeader + uint32_t((*h)->cnt); }
};
