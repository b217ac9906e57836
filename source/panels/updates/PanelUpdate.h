// Copies the values that running code has written for its panel to the panel's copy of the data, and notifies the viewers. Main loop
// only.
#pragma once
#include "components/Forward.h"

// Updates one element: its value, and the new points of its charts.
void ProcessUpdateDCOVal(DSHeader* header, int32_t element, Bool32 notify);
enum class Refreshed { kNews, kAll };
void RefreshFPDCOs(OrNull<DataSpace*> dataSpace, bool notify, Refreshed elements);
