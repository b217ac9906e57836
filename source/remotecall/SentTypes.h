// Types as a client has sent them. Each value comes with its type, which is hardly ever a new one. So a connection caches simple types,
// and replies repeat a type exactly as the client wrote it. Main loop only.
#pragma once
#include "types/core/descriptors/TDR.h"
#include <memory>
#include <string>
#include <vector>

class TCPPacketInflateHelper;

struct SentType {
    TDR type;
    std::string flat;
};
using SentTypePtr = std::shared_ptr<const SentType>;

class SentTypes {
public:
    // Reads the next type, without moving the reader's position. Returns null if it can't be read. Throws std::bad_alloc.
    SentTypePtr Read(TCPPacketInflateHelper& reader, uint32_t peerVersion);

private:
    std::vector<SentTypePtr> m_latest;  // the one sent last is first
};
