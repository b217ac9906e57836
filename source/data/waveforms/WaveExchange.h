// Waveforms that go to, or come from, the objects of outside libraries. Their own objects are driven through their table, and
// take and give samples as doubles.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDR.h"

enum WaveShape : int32_t { kOneWave = 0, kWaveArray = 1 };

// The result of the object where that failed; kArgErr, reported: another shape, or no object.
OUTSIDE_API extern "C" MgErr BldDllConvertJQDataToFQCOMTDR(void* datum, const TDR* type, void* waveObject, WaveShape shape);
OUTSIDE_API extern "C" MgErr BldDllConvertFQCOMToJQDataTDR(void* waveObject, const TDR* type, void* datum, WaveShape shape);
