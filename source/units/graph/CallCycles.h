// Who calls whom, however far up, and which calls close a circle that cannot run. Main thread.
#pragma once
#include "components/Forward.h"
#include "core/Flags.h"
#include "platform/OutsideApi.h"
#include <cstdint>

// Directly or through others; a unit need not call itself.
bool IsKQStaticlyCalledFromOtherKQ(Gexon* caller, Gexon* callee);
// The same with calls by references of a fixed type, and those that classes dispatch.
OUTSIDE_API bool IsCalledFromForReservation(Gexon* callee, Gexon* caller);

enum RecCycleFlags : uint32_t { kNoTypeProp = 0, kPropSelf = 1, kPropOthers = 2, kPropAll = 3, kReportOnlySelfError = 4 };
FLAGS(RecCycleFlags)

// Whether that call closes a circle in which a unit would wait for itself. With kReportOnlySelfError: whether it is the caller
// that would. kPropSelf, kPropOthers: the caller, or the others, learn that their calls don't fit.
bool DetectIllegalRecursiveCycles(Gexon* caller, OrNull<LinkObj*> callee, RecCycleFlags flags);
