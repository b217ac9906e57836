// What hosts, debuggers and mirrors say of a unit that runs here.
#pragma once
#include "context/IKQExecutionState.h"
#include "exec/interfaces/IExecKQ.h"

// Whether a unit is in use, and whether it lacks anything, is known here only: who watches it may not have heard of it yet.
inline bool TakesToldState(const IKQExecutionState& unit, KQExecState told)
{
    return !IsInUse(unit.GetKQExecState()) && !IsInUse(told) && (told == kKQBad || !ExecUnits().IsKQBad(unit.OwnerKQ()));
}
