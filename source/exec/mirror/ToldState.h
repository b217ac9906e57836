// Handles what hosts, debuggers and mirrors report about the state of a unit that runs here.
#pragma once
#include "context/IKQExecutionState.h"
#include "exec/interfaces/IExecKQ.h"

// Whether to accept a reported state. Only this engine knows whether a unit is in use or has
// missing parts, since reports may be out of date.
inline bool TakesToldState(const IKQExecutionState& unit, KQExecState told)
{
    return !IsInUse(unit.GetKQExecState()) && !IsInUse(told) && (told == kKQBad || !ExecUnits().IsKQBad(unit.OwnerKQ()));
}
