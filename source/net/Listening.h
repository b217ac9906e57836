// Ports that clients may connect to at any time.
#pragma once
#include "net/NConn.h"
#include <string>

using AdmitProc = void (*)(uint32_t listener, uint32_t socket, const NCAddr& peer);
// Hands each client that connects to `admit`, on the main thread, until the listener is closed. If one client can't
// be served, the others still are; when memory is short, the next one may have to wait. After an error, no clients
// are handed over.
[[nodiscard]] MgErr KeepListening(uint32_t listener, AdmitProc admit);

constexpr bool IsPort(int32_t number) { return number >= 0 && number <= 65535; }  // 0: any free port
// Explains why a port from the settings couldn't be opened: "Clients can't connect: the setting server.tcp.port names
// ..."
std::string WhyNotOpen(const std::string& setting, int32_t port, MgErr err);
std::string WhoHasPort(const std::string& setting, int32_t port);  // explains the same if another program has opened the port
