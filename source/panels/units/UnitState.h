// What development hosts and panel clients are told of a unit's state, in the order of the wire.
#pragma once
#include "units/Gexon.h"

struct HostUnitState {
    uint32_t instrState;
    KQExecState execState;
    int32_t reservedCount;
    int16_t zero;
    uint16_t flags[8];  // kHostFlagRunning and so on
    uint8_t alsoZero;
    uint8_t hasErrors;  // in the log that the host can fetch; others get 0
    uint32_t reservations;
    uint8_t name[256];
    // By these numbers changes travel, and held clumps name their callers. Little-endian hosts, too, get them as they send them back.
    uint32_t executionRef, unitRef;
    uint32_t debuggerRef;  // 0: it has none
};
static_assert(sizeof(HostUnitState) == 304 && offsetof(HostUnitState, hasErrors) == 31);

enum HostUnitFlag {
    kHostFlagInitialized, kHostFlagUpdates, kHostFlagLogging, kHostFlagWindowOpen, kHostFlagRunning, kHostFlagResume, kHostFlagSuspendOnCall,
    kHostFlagDebug
};

HostUnitState GetHostUnitState(const Gexon& unit);
uint32_t DebuggerRefOf(const Gexon& unit);  // as in its state
// Takes over what a host or debugger says of the unit, but for whether it is in use.
void SetUnitState(Gexon* unit, KQInstrState instrState, KQExecState execState);
