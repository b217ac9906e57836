// The panel's side of a unit's data.
#pragma once
#include "exec/dataspace/DSHeader.h"

// Gives back what the panel's values hold, and what the unit's own data may give back, once the unit is idle: the panel
// asks for them again. The bytes; null has none.
int32_t ShrinkFPDCOData(DataSpace* dataSpace);
// How much the panel wants to hear of one element.
void ApplyFPDCODisplayValMasks(DataSpace* dataSpace, int32_t element);
// Hands a value that the code has written to the panel. Whether the panel wants to be told.
bool RefreshDCOFromOperateData(DSHeader* header, int32_t element);
