// Opens applications of other machines.
#pragma once
#include "components/Forward.h"
#include "server/AsyncRef.h"

// The name may be a dotted address; an empty one is this machine, which answers at once. Else kInProgressErr: *ref is valid from now on,
// and *async tells when it can be used. Who opens the same machine again in the same context gets the same connection. kBadAddressErr:
// nobody knows the machine, whose address may be given, too: else the main loop waits for the name server.
[[nodiscard]] MgErr NewAppRefObjByTCP(JQContext* context, OrNull<ConstPStr> machineOrOwn, uint16_t port, int32_t timeoutMs, uint32_t* ref,
                                      OrNull<PStr> unused, GetAppAsyncRef** async, uint32_t ip = 0);
