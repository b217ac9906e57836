/*
 * Builds the types of numeric waveforms. Each kind passes its flavor and sample type to the shared
 * constructor, which gets a layout made by TDWaveformImp::Layout and kept for that flavor.
 */
#include "types/kinds/measurement/TDAnalogWaveform.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/kinds/containers/TDArray.h"

static const TDR& LayoutOf(MeasureDataFlavor flavor, const TDR& sample)
{
    // The flavor is the index, so it must lie between 0 and kUInt64Waveform.
    static constinit StaticTDHolder typeContainers[kUInt64Waveform + 1];
    return StaticTD(typeContainers[flavor], [&] {
        const TDR startTime = flavor == kOldFloat64Waveform ? TDR(TDRFloat64("t0")) : TDR(TDRTimestamp("t0"));
        return TDWaveformImp::Layout(startTime, TDRArray(1, sample, "Y"));
    });
}

TDAnalogWaveformImp::TDAnalogWaveformImp(MeasureDataFlavor analogFlavor, const TDR& sample) : TDWaveformImp(analogFlavor, LayoutOf(analogFlavor, sample)) {}

void TDAnalogWaveformImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRAnalogWaveform, TDWAnalogWaveform>(this, visitor); }

// The samples are stored as an array, so their type is the element type of that array.
TDR TDRAnalogWaveform::GetSampleTD() const { return m_td ? TDRSingleContainer(Imp()->GetWaveformWave()).GetEltTD() : TDR(); }

#define TD_DEFINE(Kind, GetSample)                                                                        \
    TD##Kind##WaveformImp::TD##Kind##WaveformImp() : TDAnalogWaveformImp(k##Kind##Waveform, GetSample()) {} \
    void TD##Kind##WaveformImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDR##Kind##Waveform, TDW##Kind##Waveform>(this, visitor); }
TD_ANALOG_WAVEFORMS(TD_DEFINE)
#undef TD_DEFINE
