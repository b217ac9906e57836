// Takes what running code has written to its panel over to the panel's side, and tells those who show it. Main loop.
#pragma once
#include "components/Forward.h"

// One element: its value, and the new points of its charts.
void ProcessUpdateDCOVal(DSHeader* header, int32_t element, Bool32 notify);
enum class Refreshed { kNews, kAll };
void RefreshFPDCOs(OrNull<DataSpace*> dataSpace, bool notify, Refreshed elements);
