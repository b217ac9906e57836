// The first messages of both sides. A host that is refused is told the reason, and disconnected.
#pragma once
#include "core/Flags.h"
#include "host/connection/RTConnection.h"

constexpr uint32_t kRTVerifier = 0x52544A51;
constexpr uint32_t kRTProtocolVersion = 4;

enum HostRefusal : uint32_t {
    kHostAccepted = 0,
    kHostAddressRefused = 0x1,
    kWrongProtocolVersion = 0x4,
    kWrongVerifier = 0x10,
    kOtherHostConnected = 0x20,
    kDebuggedRemotely = 0x40,
};
FLAGS(HostRefusal)

void RejectHostConnection(uint32_t socket, HostRefusal reason);  // any reason but kHostAccepted. Closes the socket
