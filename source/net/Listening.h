// Ports at which anybody may knock at any time.
#pragma once
#include "net/NConn.h"

// Hands over each client who connects, on the main thread, until the listener is closed. Whoever can't be served costs the others nothing: when
// memory is short, the next one may have to wait until there is some. An error: nobody will be handed over.
using AdmitProc = void (*)(uint32_t listener, uint32_t socket, const NCAddr& peer);
[[nodiscard]] MgErr KeepListening(uint32_t listener, AdmitProc admit);
