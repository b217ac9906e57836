#include "app/interfaces/JQClassInstance.h"
#include "data/waveforms/WaveObjects.h"
#include "types/kinds/measurement/TDMeasureData.h"

IUnknown* CreateJQClassInstance(int32_t kind)
{
    IUnknown* object = nullptr;
    if (kind == kWaveformInstance || kind == kWavesInstance)
        (void)NewWaveObject(&object, kFloat64Waveform, kind == kWavesInstance);  // null after a failure
    return object;
}
