// Pairs of reference numbers: the peer's number of each thing that it has given to this engine, and this engine's. Main loop only.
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

    [[nodiscard]] MgErr AddPair(uint32_t clientRef, uint32_t serverRef);  // returns kMemErr
    // Return the first match, or 0 if there is none.
    uint32_t FindServer(uint32_t clientRef) const;
    uint32_t FindClient(uint32_t serverRef) const;
    uint32_t TakeServer(uint32_t clientRef);  // removes the pair
    std::span<const Pair> Pairs() const { return m_pairs; }
    std::vector<Pair> TakeAll() { return std::exchange(m_pairs, {}); }

    const TSMessage release;  // message that tells the peer that a reference isn't needed any more

private:
    std::vector<Pair> m_pairs;
};
