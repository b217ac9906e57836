// The texts in which programs name devices on a GPIB and give orders to its boards, and the time-out of both.
#pragma once
#include "core/Types.h"

// A device on the bus: its primary address in the lower byte; in the upper one 0, or its secondary address and 96.
constexpr uint16_t kNoGPIBAddress = 0xFFFF;

constexpr uint32_t kNoGPIBBoardErr = 11, kGPIBAddressErr = 30, kGPIBCommandErr = 38, kGPIBBoardErr = 39;

enum MiscCommand : uint32_t {  // ORDER GPIB
    kMiscCac, kMiscCmd, kMiscDma, kMiscGts, kMiscIst, kMiscLlo, kMiscLoc, kMiscOff,
    kMiscPct, kMiscPpc, kMiscPpu, kMiscRpp, kMiscRsc, kMiscRsv, kMiscSic, kMiscSre,
    kNoMiscCommand,
};

extern "C" {

// "5", "5+3" or "2:5+3": board 2, primary address 5, secondary address 3. *error is 0 or kGPIBAddressErr; what was read before
// the mistake counts.
void ParseAddressString(OrNull<LStrHandle> text, uint32_t* board, uint16_t* address, uint32_t* error) noexcept;

// "sre 1" or "2:loc 5+3": maybe a board, then a command and what belongs to it. *data points into the text. *error is 0,
// kGPIBCommandErr or kGPIBBoardErr.
void ParseMiscString(OrNull<LStrHandle> text, uint32_t* board, MiscCommand* command, uint16_t* address, uint32_t* value, const uint8_t** data,
                     uint32_t* dataLength, uint32_t* error) noexcept;

// 31 stands for "none". 0 or kGPIBCommandErr
// primary: 0 to 30; 31: none.
int32_t MakeAddress(uint32_t primary, uint32_t secondary, uint16_t* address) noexcept;

// In milliseconds, rounded up to what boards know. The former one; 0xFFFFFFFF only asks for it
uint32_t SetGPIBTimeout(uint32_t timeoutMsOrAsk) noexcept;  // 0xFFFFFFFF: only asks

}
