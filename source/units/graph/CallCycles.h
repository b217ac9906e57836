// Finds out whether one unit calls another, directly or through others, and which calls close a cycle that can't run.
// Main thread.
#pragma once
#include "components/Forward.h"
#include "core/Flags.h"
#include "platform/OutsideApi.h"
#include <cstdint>

// Returns whether the caller calls the callee, directly or through other units. A unit counts as calling itself only if
// it really does.
bool IsKQStaticlyCalledFromOtherKQ(Gexon* caller, Gexon* callee);
// Like IsKQStaticlyCalledFromOtherKQ, but also follows calls by references of a fixed type and calls that classes
// dispatch.
CPP_API bool IsCalledFromForReservation(Gexon* callee, Gexon* caller);

enum RecCycleFlags : uint32_t { kNoTypeProp = 0, kPropSelf = 1, kPropOthers = 2, kPropAll = 3, kReportOnlySelfError = 4 };
FLAGS(RecCycleFlags)

// Returns whether this call closes a cycle in which a unit would wait for itself; with kReportOnlySelfError, whether
// the caller would. kPropSelf marks the caller as not fitting its callees, kPropOthers the other units of the cycle.
bool DetectIllegalRecursiveCycles(Gexon* caller, OrNull<LinkObj*> callee, RecCycleFlags flags);
