// Computes one signature for a unit and everything that it calls. The development host uses it to check whether the target has the same
// units.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include "units/Gexon.h"

class Gexon;

// Gives 16 bytes, computed from the units' signatures of that kind, 0 or 1. A null *out gets a new handle. Returns kArgErr without a
// unit or an output, or kMemErr. Main thread only.
CPP_API [[nodiscard]] MgErr ComputeKQHierarchySignature(Gexon* unit, LStrHandle* out, int32_t kind);
