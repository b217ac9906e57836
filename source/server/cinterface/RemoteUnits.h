// Units of other engines, for outside code. There is no unit here from which such a call could
// come, so the call record belongs to the reference.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include <span>

// These run on the caller's thread, send a request to the other engine, and wait.
MgErr ReserveRemoteKQ(uint32_t kqRef, OrNull<ErrorTextBuffer> errorText);
MgErr UnreserveRemoteKQ(uint32_t kqRef, OrNull<ErrorTextBuffer> errorText);
MgErr CallRemoteKQ(uint32_t reservedKQRef, OrNull<ErrorTextBuffer> errorText);

// Returns a copy of the call record as the caller received it. It exists while the unit is
// reserved.
std::span<KQParam> GivenParamsOfRemoteKQ(uint32_t kqRef);
