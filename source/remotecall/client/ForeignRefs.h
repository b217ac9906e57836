// Refnums that other engines give to programs here, inside values: of their queues, events and all else that isn't an object of the server.
// Their numbers could be those of something in this engine, so programs get others, which lead nowhere here. Sent back, they are the other
// engine's again. Main loop.
#pragma once
#include "core/Types.h"
#include <map>
#include <utility>

class ForeignRefs {
public:
    using Engine = std::pair<uint32_t, uint16_t>;  // its address and port: one machine may have several

    uint32_t Received(const Engine& engine, uint32_t theirs);  // the number for programs here. std::bad_alloc
    uint32_t Sent(const Engine& engine, uint32_t refnum) const;  // their number; 0 if it isn't one of that engine's

private:
    using Theirs = std::pair<Engine, uint32_t>;  // with its number there

    std::map<uint32_t, Theirs> m_theirs;  // by the numbers here
    std::map<Theirs, uint32_t> m_here;
    uint32_t m_last = 0;
};
