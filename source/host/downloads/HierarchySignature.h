// One signature for a unit and all that it calls: by it a development host sees whether the target holds the same units.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include "units/Gexon.h"

class Gexon;

// *out (made if null) receives 16 bytes, made of the units' signatures of that kind, 0 or 1. kArgErr without a unit or an
// output; kMemErr. Main thread.
OUTSIDE_API [[nodiscard]] MgErr ComputeKQHierarchySignature(Gexon* unit, LStrHandle* out, int32_t kind);
