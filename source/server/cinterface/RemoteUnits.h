// Units of other engines, for outside code. Its caller has no unit here from which the call could come, so the record of his calls
// belongs to the reference.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include <span>

// The caller's thread: these ask the other engine, and wait.
MgErr ReserveRemoteKQ(uint32_t kqRef, OrNull<ErrorTextBuffer> errorText);
MgErr UnreserveRemoteKQ(uint32_t kqRef, OrNull<ErrorTextBuffer> errorText);
MgErr CallRemoteKQ(uint32_t reservedKQRef, OrNull<ErrorTextBuffer> errorText);

std::span<KQParam> GivenParamsOfRemoteKQ(uint32_t kqRef);  // the record as its caller got it, while he has the unit reserved
