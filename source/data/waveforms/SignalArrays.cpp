/*
 * Merges signals into arrays of float64 waveforms and picks single ones out, finding each
 * element's address from the array handle after the resize, since that may move the data.
 */
#include "data/waveforms/SignalArrays.h"
#include "core/memory/MemoryManager.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/measurement/TDAnalogWaveform.h"

static const TDR& GetSignalTD()
{
    static constinit StaticTDHolder holder;
    return StaticTD(holder, [] { return TDRFloat64Waveform(nullptr); });
}

static uint32_t CountIn(OrNull<UHandle> array) { return array ? *reinterpret_cast<uint32_t*>(*array) : 0; }
static uint8_t* SignalAt(UHandle array, uint32_t index) { return *array + GetSignalTD().AlignDatum(4) + index * GetSignalTD().DataSize(); }

MgErr MergeSignalsRT(UHandle* from, UHandle* to, Bool32 replace)
{
    if (replace && *from == *to)
        return kNoErr;
    // Counted before the resize, because with one array for both, it changes the count of `from`
    // too.
    const uint32_t added = CountIn(*from), kept = replace ? 0 : CountIn(*to);
    if (added > INT32_MAX - kept)
        return kMemErr;
    MgErr err = Set1DArraySizeFromTDR(GetSignalTD(), to, kept + added);
    for (uint32_t i = 0; !err && i < added; i++)  // `from` and `to` may be the same array, whose signals remain at the front
        err = GetSignalTD().CopyData(SignalAt(*from, i), SignalAt(*to, kept + i), nullptr, 0);
    return err;
}

MgErr SplitSignalsRT(UHandle* from, UHandle* to, int32_t index)
{
    // As unsigned, a negative index is huge and so never found.
    const bool found = uint32_t(index) < CountIn(*from);
    if (*from != *to || !found) {
        const MgErr err = Set1DArraySizeFromTDR(GetSignalTD(), to, found);
        return err || !found ? err : GetSignalTD().CopyData(SignalAt(*from, index), SignalAt(*to, 0), nullptr, 0);
    }
    // In place, the wanted signal swaps with the first, and the shrink then drops the rest. Index
    // 0 swaps zero bytes, as both addresses are equal.
    SwapBlock(SignalAt(*to, 0), SignalAt(*to, index), index ? GetSignalTD().DataSize() : 0);
    return Set1DArraySizeFromTDR(GetSignalTD(), to, 1);
}
