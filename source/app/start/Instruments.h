// Instruments in the engine's start and stop.
#pragma once
#include "core/MgErr.h"

[[nodiscard]] MgErr StartInstruments();
void EndInstrumentWaits();  // first of all: programs that wait for instruments couldn't be ended
void StopInstruments();     // when no program closes sessions any more, and refnums are still there
