#include "instruments/gpib/GPIBBoards.h"
#include "core/DebugStream.h"
#include "instruments/gpib/GPIBStrings.h"
#include <algorithm>
#include <array>
#include <utility>

static constinit ThMutex gAllGPIBUnitsRights = nullptr;  // guards the list, and the devices of all boards
static constinit std::array<GPIBBoard*, gMaxGPIBUnits> gAllGPIBUnits = {};

static GPIBBoard* NewBoard(int32_t number)
{
    auto board = reinterpret_cast<GPIBBoard*>(NewUnitAccessRecord(sizeof(GPIBBoard)));
    if (!board)
        return nullptr;
    board->number = number;
    std::ranges::fill(board->devices, GPIBDevice());
    return board;
}

GPIBBoard* GetGPIBBoard(int32_t boardIndex)
{
    if (boardIndex < 0 || boardIndex >= gMaxGPIBUnits)
        return nullptr;
    const ThMutexHolder hold(gAllGPIBUnitsRights);
    GPIBBoard*& board = gAllGPIBUnits[size_t(boardIndex)];
    if (!board)
        board = NewBoard(boardIndex);
    return board;
}

UnitAccessAnswer GPIBUnitAccess(int32_t number, QElement* clump, UnitAccessFn fn) noexcept
{
    GPIBBoard* const board = GetGPIBBoard(number);
    return board ? UnitAccess(&board->access, clump, fn) : UnitAccessAnswer(-1);
}

static void CloseDevices(GPIBBoard* board, uint16_t address, bool all)
{
    const ThMutexHolder hold(gAllGPIBUnitsRights);
    for (GPIBDevice& device : board->devices) {
        if (device.handle == -1 || (!all && device.address != address))
            continue;
        device = {};
        board->deviceCount--;
        if (!all)
            return;
    }
}

int32_t GPIBCloseDevOrUnit(int32_t number, uint32_t addressOrAll)
{
    GPIBBoard* const board = GetGPIBBoard(number);
    if (!board)
        return kGPIBBoardErr;
    const bool all = uint16_t(addressOrAll) == 0xFFFF;
    CloseDevices(board, uint16_t(addressOrAll), all);
    if (all)
        SetUnitAccessAvailable(&board->access, true);  // no unit holds the board any more
    return kNoErr;
}

MgErr GPIBInit()
{
    if (!gAllGPIBUnitsRights)
        return ThMutexCreate(&gAllGPIBUnitsRights, "gAllGPIBUnitsRights");
    DBG_REPORT(kDWarnInternal, "GPIBInit called twice?");
    return kNoErr;
}

void GPIBUninit()
{
    for (GPIBBoard*& board : gAllGPIBUnits)
        if (GPIBBoard* const gone = std::exchange(board, nullptr)) {
            WakeUnitAccessWaiters(&gone->access);
            DisposeUnitAccessRecord(&gone->access);
        }
    ThMutexDestroy(std::exchange(gAllGPIBUnitsRights, nullptr));
}
