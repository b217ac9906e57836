// The GPIB boards, by their numbers. Whoever uses one takes turns by its record, also with VISA sessions on it.
#pragma once
#include "exec/systems/UnitAccess.h"
#include "platform/OutsideApi.h"

constexpr int32_t gMaxGPIBUnits = 1000;

struct GPIBDevice {
    int32_t handle = -1;  // -1: the entry is free
    uint16_t address = 0xFFFF;
    uint16_t state[3] = {};
};

struct GPIBBoard {
    UnitAccessRec access;
    int32_t number;
    int32_t deviceCount;
    GPIBDevice devices[17];
};

// A board's record is made when it is first asked for, and stays until the engine stops, since clumps wait in it. Null: no
// such board, or no memory.
GPIBBoard* GetGPIBBoard(int32_t boardIndex);

extern "C" {

// See UnitAccess. -1: there is no such board
UnitAccessAnswer GPIBUnitAccess(int32_t board, QElement* clump, UnitAccessFn fn) noexcept;
// Address 0xFFFF stands for the board itself: who has it loses it, and who waits for it asks again. 39: there is no such board
OUTSIDE_API int32_t GPIBCloseDevOrUnit(int32_t board, uint32_t addressOrAll);  // 0xFFFF: the board itself

}

[[nodiscard]] MgErr GPIBInit();
void GPIBUninit();  // nobody runs programs any more
