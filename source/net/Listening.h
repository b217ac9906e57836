// Ports at which anybody may knock at any time.
#pragma once
#include "net/NConn.h"
#include <string>

// Hands over each client who connects, on the main thread, until the listener is closed. Whoever can't be served costs the others nothing: when
// memory is short, the next one may have to wait until there is some. An error: nobody will be handed over.
using AdmitProc = void (*)(uint32_t listener, uint32_t socket, const NCAddr& peer);
[[nodiscard]] MgErr KeepListening(uint32_t listener, AdmitProc admit);

constexpr bool IsPort(int32_t number) { return number >= 0 && number <= 65535; }  // 0: any that is free
// For whoever has set a port that can't be opened. "Clients can't connect: the setting server.tcp.port names ..."
std::string WhyNotOpen(const std::string& setting, int32_t port, MgErr err);
