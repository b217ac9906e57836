// Who called whom, from a data space up to the unit that was started by itself.
#pragma once
#include "exec/dataspace/DSHeader.h"

// The data space at the top of the chain; null: nobody runs this one. Retrying units end the search if asked for.
// keepsHeldUnits (may be null) becomes true when a caller on the way wants that: see CleanupTable.
DataSpace* FindTopLevelDataSpace(DataSpace* dataSpace, bool stopAtRetrying, OrNull<bool*> keepsHeldUnitsInOut);
