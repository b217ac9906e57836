// Passes waveforms to and from objects of outside libraries. Objects that belong to such a library are called through
// their table, and exchange samples as doubles.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDR.h"

enum WaveShape : int32_t { kOneWave = 0, kWaveArray = 1 };

// Return the object's result if it fails. Report the error and return kArgErr for an unsuitable shape or a null
// object.
OUTSIDE_API extern "C" MgErr BldDllConvertJQDataToFQCOMTDR(void* datum, const TDR* type, void* waveObject, WaveShape shape);
OUTSIDE_API extern "C" MgErr BldDllConvertFQCOMToJQDataTDR(void* waveObject, const TDR* type, void* datum, WaveShape shape);
