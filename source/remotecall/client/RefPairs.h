// What a peer has given to this engine: his number of each thing, and the one under which it is known here. Main loop.
#pragma once
#include "core/MgErr.h"
#include "remotecall/Messages.h"
#include <span>
#include <utility>
#include <vector>

class CRefPair {
public:
    struct Pair {
        uint32_t client, server;  // this engine's number, and the peer's
    };

    explicit CRefPair(TSMessage releaseMessage) : release(releaseMessage) {}

    [[nodiscard]] MgErr AddPair(uint32_t clientRef, uint32_t serverRef);  // kMemErr
    // The first of the kind; 0: there is none.
    uint32_t FindServer(uint32_t clientRef) const;
    uint32_t FindClient(uint32_t serverRef) const;
    uint32_t TakeServer(uint32_t clientRef);  // the pair ends
    std::span<const Pair> Pairs() const { return m_pairs; }
    std::vector<Pair> TakeAll() { return std::exchange(m_pairs, {}); }

    const TSMessage release;  // tells the peer that a thing isn't needed any more

private:
    std::vector<Pair> m_pairs;
};
