// Recognises log lines that repeat, even if numbers in them differ, such as addresses in memory. Only the
// first ones are written, the others are counted. Otherwise a single device that is switched off could use up
// all lines of the log. Only one thread at a time may call.
#pragma once
#include <array>
#include <cstdint>
#include <string_view>

class RepeatedLines {
public:
    static constexpr uint32_t kWritten = 20;

    // Returns how many similar lines there have been, including this one.
    uint32_t Count(std::string_view line);
    // Returns true for the first kWritten lines, and for the 100th, the 1000th and so on.
    static bool IsWritten(uint32_t count);
    void Forget() { m_kinds = {}; }

private:
    struct Kind {
        uint32_t hash = 0, count = 0;
    };
    std::array<Kind, 1024> m_kinds;
};
