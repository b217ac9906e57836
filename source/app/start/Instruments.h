// Starts and stops instruments with the engine.
#pragma once
#include "core/MgErr.h"

[[nodiscard]] MgErr StartInstruments();
void EndInstrumentWaits();  // call first in a shutdown; otherwise programs that wait for instruments can't be stopped
void StopInstruments();     // call when all programs have ended, but refnums still exist
