// Reads the texts with which programs name GPIB devices and give commands to boards. Also keeps the time-out for both.
#pragma once
#include "core/Types.h"

// A device address: the primary address is in the lower byte. The upper byte is 0, or the secondary address plus 96.
constexpr uint16_t kNoGPIBAddress = 0xFFFF;

constexpr uint32_t kNoGPIBBoardErr = 11, kGPIBAddressErr = 30, kGPIBCommandErr = 38, kGPIBBoardErr = 39;

enum MiscCommand : uint32_t {  // ORDER GPIB
    kMiscCac, kMiscCmd, kMiscDma, kMiscGts, kMiscIst, kMiscLlo, kMiscLoc, kMiscOff,
    kMiscPct, kMiscPpc, kMiscPpu, kMiscRpp, kMiscRsc, kMiscRsv, kMiscSic, kMiscSre,
    kNoMiscCommand,
};

extern "C" {

// Reads a text such as "5", "5+3" or "2:5+3": board 2, primary address 5, secondary address 3. *error becomes 0 or kGPIBAddressErr; the
// results that were read before the mistake are kept.
void ParseAddressString(OrNull<LStrHandle> text, uint32_t* board, uint16_t* address, uint32_t* error) noexcept;

// Reads a text such as "sre 1" or "2:loc 5+3": an optional board, a command and its arguments. *data points into the text. *error
// becomes 0, kGPIBCommandErr or kGPIBBoardErr.
void ParseMiscString(OrNull<LStrHandle> text, uint32_t* board, MiscCommand* command, uint16_t* address, uint32_t* value, const uint8_t** data,
                     uint32_t* dataLength, uint32_t* error) noexcept;

// Combines a primary address, from 0 to 30, with a secondary one; 31 means none. Returns 0 or kGPIBCommandErr.
int32_t MakeAddress(uint32_t primary, uint32_t secondary, uint16_t* address) noexcept;

// Sets the time-out in milliseconds, rounded up to a value that boards support, and returns the previous one. 0xFFFFFFFF only returns
// it.
uint32_t SetGPIBTimeout(uint32_t timeoutMsOrAsk) noexcept;

}
