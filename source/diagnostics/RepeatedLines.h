// Recognise log lines that repeat, so that a single device that is switched off, or a client that comes each second, can't use up the
// log. Only the first lines of a kind are written, the others are counted. Only one thread at a time may call.
#pragma once
#include <array>
#include <cstdint>
#include <string_view>

// For lines of which the log takes a limited number. Lines are of one kind even if numbers in them differ, such as addresses in memory.
class RepeatedLines {
public:
    static constexpr uint32_t kWritten = 20;

    // Returns how many similar lines there have been, including this one.
    uint32_t Count(std::string_view line);
    // Returns true for the first lines, as many as `first` says, and for the 100th, the 1000th and so on.
    static bool IsWritten(uint32_t count, uint32_t first = kWritten);
    void Forget() { m_kinds = {}; }

private:
    struct Kind {
        uint32_t hash = 0, count = 0;
    };
    std::array<Kind, 1024> m_kinds;
};

// For events that the log has at any time, such as the ends of connections and programs. They are of one kind if only their ports differ.
// Of each kind the first ones in every ten minutes are written.
class RepeatedEvents {
public:
    static constexpr uint32_t kWritten = 20, kSeconds = 600;
    enum class Place { kWritten, kLastWritten, kLeftOut };  // kLastWritten: later ones of these ten minutes are left out

    // `now` is in seconds. *leftOut receives the number of similar events left out before this one, if it is the first to be written again.
    Place Count(std::string_view event, uint32_t now, uint32_t* leftOut);
    void Forget() { m_kinds = {}; }

private:
    struct Kind {
        uint32_t hash = 0, count = 0, begin = 0;
    };
    Kind& Find(uint32_t hash);

    std::array<Kind, 256> m_kinds;
};
