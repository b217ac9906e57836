// The GPIB boards, by number. Clumps take turns at using a board by means of its record, also for VISA sessions on that board.
#pragma once
#include "exec/systems/UnitAccess.h"
#include "platform/OutsideApi.h"

constexpr int32_t gMaxGPIBUnits = 1000;

struct GPIBDevice {
    int32_t handle = -1;  // -1: unused entry
    uint16_t address = 0xFFFF;
    uint16_t state[3] = {};
};

struct GPIBBoard {
    UnitAccessRec access;
    int32_t number;
    int32_t deviceCount;
    GPIBDevice devices[17];
};

// Returns a board's record, which is made on first use. It is kept until the engine stops, since clumps wait in it. Returns null if
// there is no such board, or no memory.
GPIBBoard* GetGPIBBoard(int32_t boardIndex);

extern "C" {

// Works like UnitAccess, but returns -1 if there is no such board.
UnitAccessAnswer GPIBUnitAccess(int32_t board, QElement* clump, UnitAccessFn fn) noexcept;
// Closes a device, or the board itself with address 0xFFFF: the clump that holds the board then loses it, and waiting clumps ask again.
// Returns kGPIBBoardErr (39) if there is no such board.
OUTSIDE_API int32_t GPIBCloseDevOrUnit(int32_t board, uint32_t addressOrAll);

}

[[nodiscard]] MgErr GPIBInit();
void GPIBUninit();  // call when no programs run any more
