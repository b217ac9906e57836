// What development hosts and panel clients are told about a unit's state, in the order in which it is sent.
#pragma once
#include "units/Gexon.h"

struct HostUnitState {
    uint32_t instrState;
    KQExecState execState;
    int32_t reservedCount;
    int16_t zero;
    uint16_t flags[8];  // kHostFlagRunning and so on
    uint8_t alsoZero;
    uint8_t hasErrors;  // whether the log that a host can fetch has errors; 0 for all others
    uint32_t reservations;
    uint8_t name[256];
    // Numbers by which later messages name the unit, and held clumps their callers. They aren't converted for little-endian hosts,
    // which send them back unchanged.
    uint32_t executionRef, unitRef;
    uint32_t debuggerRef;  // 0 if it has none
};
static_assert(sizeof(HostUnitState) == 304 && offsetof(HostUnitState, hasErrors) == 31);

enum HostUnitFlag {
    kHostFlagInitialized, kHostFlagUpdates, kHostFlagLogging, kHostFlagWindowOpen, kHostFlagRunning, kHostFlagResume, kHostFlagSuspendOnCall,
    kHostFlagDebug
};

HostUnitState GetHostUnitState(const Gexon& unit);
uint32_t DebuggerRefOf(const Gexon& unit);  // as in HostUnitState
// Takes over the state that a host or debugger sets, except whether the unit is in use.
void SetUnitState(Gexon* unit, KQInstrState instrState, KQExecState execState);
