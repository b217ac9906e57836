// Types as a client writes them. Each value that he sends or wants brings its own along, and hardly ever a new one: so a connection
// remembers simple ones, and what goes back to him has his own words. Main loop.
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
    // The one that comes next, which stays. Null: it can't be read. std::bad_alloc
    SentTypePtr Read(TCPPacketInflateHelper& reader, uint32_t peerVersion);

private:
    std::vector<SentTypePtr> m_latest;  // the one sent last is the first
};
