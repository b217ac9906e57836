// The traditional GPIB calls. This target has no driver for them: each call returns at once, and reports in its program's status record
// that there is no board. Unused arguments would only matter to a driver.
#pragma once
#include "core/Types.h"

// Lies in the program's data, which also uses the fields called `own...`.
struct GPIBStatusRec {
    int32_t error;
    uint32_t own4;
    uint32_t count;
    uint32_t own12[5];
    uint32_t longCount;
    uint32_t own36[2];
    uint16_t status;
};
static_assert(offsetof(GPIBStatusRec, longCount) == 32 && offsetof(GPIBStatusRec, status) == 44);

// The bits of the status, each as a Boolean.
struct GPIBStatusBits {
    int32_t size;
    uint8_t isSet[16];
};
static_assert(sizeof(GPIBStatusBits) == 20);
using GPIBStatusBitsHandle = GPIBStatusBits**;

extern "C" {

// These functions return 0, or the error from allocating memory for the results. All pointers for results but `record` may be null.
int32_t TradGPIBWrite(uint32_t unused, uint32_t address, uint32_t unused2, uint32_t unused3, uint32_t unused4, OrNull<GPIBStatusBitsHandle*> bits,
                      GPIBStatusRec* record) noexcept;
int32_t TradGPIBRead(uint32_t unused, uint32_t address, OrNull<LStrHandle*> data, uint32_t unused2, uint32_t unused3, uint32_t unused4,
                     OrNull<GPIBStatusBitsHandle*> bits, GPIBStatusRec* record) noexcept;
int32_t TradGPIBClr(uint32_t unused, uint32_t address, OrNull<GPIBStatusBitsHandle*> bits, GPIBStatusRec* record) noexcept;
int32_t TradGPIBTrg(uint32_t unused, uint32_t address, OrNull<GPIBStatusBitsHandle*> bits, GPIBStatusRec* record) noexcept;
int32_t TradGPIBWait(uint32_t unused, uint32_t address, OrNull<uint16_t*> reached, uint32_t unused2, uint32_t unused3,
                     OrNull<GPIBStatusBitsHandle*> bits, GPIBStatusRec* record) noexcept;
int32_t TradGPIBStatus(uint32_t unused, OrNull<GPIBStatusBitsHandle*> bits, GPIBStatusRec* record) noexcept;
int32_t TradGPIBSPoll(uint32_t unused, uint32_t address, OrNull<uint16_t*> answer, OrNull<GPIBStatusBitsHandle*> bits,
                      GPIBStatusRec* record) noexcept;
int32_t TradGPIBMisc(uint32_t unused, uint32_t unused2, uint32_t address, uint32_t unused3, OrNull<LStrHandle*> answer,
                     OrNull<GPIBStatusBitsHandle*> bits, GPIBStatusRec* record) noexcept;
int32_t TradGPIBInit(uint32_t unused, uint32_t unused2, uint32_t unused3, GPIBStatusRec* record) noexcept;
int32_t GPIB4882(uint32_t unused, OrNull<GPIBStatusBitsHandle*> bits, uint32_t unused2, GPIBStatusRec* record) noexcept;
int32_t GPIB4882WaitSRQ(uint32_t unused, OrNull<GPIBStatusBitsHandle*> bits, GPIBStatusRec* record) noexcept;

}
