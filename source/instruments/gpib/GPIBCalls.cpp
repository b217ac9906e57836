#include "instruments/gpib/GPIBCalls.h"
#include "core/memory/MemoryManager.h"
#include "instruments/gpib/GPIBStrings.h"
#include <iterator>

static constexpr uint16_t kFailedStatus = 0x8000;

static void Fail(GPIBStatusRec* record)
{
    record->error = kNoGPIBBoardErr;
    record->count = 0;
    record->status = kFailedStatus;
}

// Fails a call and clears its long count, which only transfers use.
static void FailLong(GPIBStatusRec* record)
{
    Fail(record);
    record->longCount = 0;
}

static MgErr FillBits(OrNull<GPIBStatusBitsHandle*> bits)
{
    if (!bits)
        return kNoErr;
    if (const MgErr err = DSSetHandleSizeOrNewHandle(bits, sizeof(GPIBStatusBits)))
        return err;
    GPIBStatusBits& filled = ***bits;
    filled.size = int32_t(std::size(filled.isSet));
    for (uint32_t i = 0; i < std::size(filled.isSet); i++)
        filled.isSet[i] = kFailedStatus >> i & 1;
    return kNoErr;
}

static MgErr Empty(OrNull<LStrHandle*> text) { return text && *text ? DSDisposeHandleAndClear(text) : kNoErr; }

static void SetWord(OrNull<uint16_t*> word)
{
    if (word)
        *word = 0xFFFF;
}

int32_t TradGPIBWrite(uint32_t, uint32_t, uint32_t, uint32_t, uint32_t, OrNull<GPIBStatusBitsHandle*> bits, GPIBStatusRec* record) noexcept
{
    FailLong(record);
    return FillBits(bits);
}

int32_t TradGPIBRead(uint32_t, uint32_t, OrNull<LStrHandle*> data, uint32_t, uint32_t, uint32_t, OrNull<GPIBStatusBitsHandle*> bits,
                     GPIBStatusRec* record) noexcept
{
    FailLong(record);
    const MgErr err = Empty(data), errOfBits = FillBits(bits);
    return err ? err : errOfBits;
}

int32_t TradGPIBClr(uint32_t, uint32_t, OrNull<GPIBStatusBitsHandle*> bits, GPIBStatusRec* record) noexcept
{
    Fail(record);
    return FillBits(bits);
}

int32_t TradGPIBTrg(uint32_t, uint32_t, OrNull<GPIBStatusBitsHandle*> bits, GPIBStatusRec* record) noexcept
{
    Fail(record);
    return FillBits(bits);
}

int32_t TradGPIBWait(uint32_t, uint32_t, OrNull<uint16_t*> reached, uint32_t, uint32_t, OrNull<GPIBStatusBitsHandle*> bits,
                     GPIBStatusRec* record) noexcept
{
    Fail(record);
    SetWord(reached);
    return FillBits(bits);
}

int32_t TradGPIBStatus(uint32_t, OrNull<GPIBStatusBitsHandle*> bits, GPIBStatusRec* record) noexcept
{
    Fail(record);
    return FillBits(bits);
}

int32_t TradGPIBSPoll(uint32_t, uint32_t, OrNull<uint16_t*> answer, OrNull<GPIBStatusBitsHandle*> bits, GPIBStatusRec* record) noexcept
{
    Fail(record);
    SetWord(answer);
    return FillBits(bits);
}

int32_t TradGPIBMisc(uint32_t, uint32_t, uint32_t, uint32_t, OrNull<LStrHandle*> answer, OrNull<GPIBStatusBitsHandle*> bits,
                     GPIBStatusRec* record) noexcept
{
    FailLong(record);
    const MgErr err = Empty(answer);
    return err ? err : FillBits(bits);
}

int32_t TradGPIBInit(uint32_t, uint32_t, uint32_t, GPIBStatusRec* record) noexcept
{
    FailLong(record);
    return kNoErr;
}

int32_t GPIB4882(uint32_t, OrNull<GPIBStatusBitsHandle*> bits, uint32_t, GPIBStatusRec* record) noexcept
{
    FailLong(record);
    return FillBits(bits);
}

int32_t GPIB4882WaitSRQ(uint32_t, OrNull<GPIBStatusBitsHandle*> bits, GPIBStatusRec* record) noexcept
{
    FailLong(record);
    return FillBits(bits);
}
