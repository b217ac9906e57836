// Plain lines of the log that come again and again, perhaps with other numbers in them, such as an address in memory. The first ones are
// written, the others only counted: a neighbour that is switched off would else use up all lines of the log. One thread at a time.
#pragma once
#include <array>
#include <cstdint>
#include <string_view>

class RepeatedLines {
public:
    static constexpr uint32_t kWritten = 20;

    // How many like it there have been, with this one.
    uint32_t Count(std::string_view line);
    // The first ones, and the 100th, the 1000th and so on.
    static bool IsWritten(uint32_t count);
    void Forget() { m_kinds = {}; }

private:
    struct Kind {
        uint32_t hash = 0, count = 0;
    };
    std::array<Kind, 1024> m_kinds;
};
