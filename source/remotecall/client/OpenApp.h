// Opens references to applications on other machines.
#pragma once
#include "components/Forward.h"
#include "server/AsyncRef.h"

// The name may be a dotted address; an empty name is this machine, which is opened at once. For others it returns kInProgressErr: *ref
// is valid from then on, and *async ends when it can be used. Opening the same machine again in the same context uses the same
// connection. Returns kBadAddressErr if the machine is unknown. Pass `ip` if the address is known: else the main loop blocks until the
// name server has answered.
[[nodiscard]] MgErr NewAppRefObjByTCP(JQContext* context, OrNull<ConstPStr> machineOrOwn, uint16_t port, int32_t timeoutMs, uint32_t* ref,
                                      OrNull<PStr> unused, GetAppAsyncRef** async, uint32_t ip = 0);
