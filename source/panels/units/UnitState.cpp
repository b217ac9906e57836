/*
 * Collects a unit's state into one record for other machines, and applies a state that they send
 * back. GetHostUnitState starts with the unit's own fields and lets AddDataSpace add those of its
 * data space, if there is one. SetUnitState works in the other direction and takes over just part
 * of the run state.
 */
#include "panels/units/UnitState.h"
#include "components/IDebugger.h"
#include "debugger/KQDebugger.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/mirror/ToldState.h"
#include "text/strings/PString.h"

static void AddDataSpace(const DSHeader& header, HostUnitState* state)
{
    state->flags[kHostFlagInitialized] = header.initialized;
    state->flags[kHostFlagUpdates] = header.wantsNewValues;
    state->flags[kHostFlagLogging] = header.panelFlags;
    state->flags[kHostFlagWindowOpen] = header.windowOpen;
    state->flags[kHostFlagRunning] = header.running;
    state->flags[kHostFlagResume] = header.resume;
    state->flags[kHostFlagSuspendOnCall] = header.suspendOnCall;
    state->flags[kHostFlagDebug] = header.needsDebugCheck;
    state->reservations = header.reservationCount;
}

uint32_t DebuggerRefOf(const Gexon& unit)
{
    const IDebugger* const debugger = unit.m_debugger.Get();
    return debugger ? debugger->GetServerRef() : 0;
}

HostUnitState GetHostUnitState(const Gexon& unit)
{
    // The zeros matter: hasErrors isn't set here, and without a data space the flags and
    // reservations stay 0.
    HostUnitState state = {};
    state.execState = unit.m_execution.GetKQExecState();
    // A unit in use is never reported as being edited; for other units nothing is masked out.
    state.instrState = (unit.m_instrState & ~(IsInUse(state.execState) ? kKQEditing : KQInstrState())).GetBits();
    state.reservedCount = int16_t(unit.m_execution.reservedCount + unit.m_execution.reservedCount2);
    PStrCpy(state.name, unit.m_identity.GetDelimitedNamePStr());
    state.executionRef = unit.m_execution.ServerRef();
    state.unitRef = unit.m_serverKQID.PublishedId();
    state.debuggerRef = DebuggerRefOf(unit);
    if (const DataSpace* const dataSpace = unit.m_execution.dataBlock)
        AddDataSpace(*dataSpace->Header(), &state);
    return state;
}

void SetUnitState(Gexon* unit, KQInstrState instrState, KQExecState execState)
{
    // Called while m_instrState still holds the former state, which the next line overwrites.
    KeepOwnStateOf(unit);
    unit->m_instrState = instrState;
    // TakesToldState decides whether the run state is applied at all; bits other than these four
    // are dropped.
    if (TakesToldState(unit->m_execution, execState))
        unit->m_execution.SetKQExecState(execState & (kKQRunning | kKQReserved | kKQActive | kKQIdle), false);
}
