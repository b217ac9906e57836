// The chain of callers, from a data space up to the unit that was started by itself.
#pragma once
#include "exec/dataspace/DSHeader.h"

// Returns the data space at the top of the chain, or null if this one isn't running. If
// stopAtRetrying is set, the search ends at a unit that is retrying. *keepsHeldUnitsInOut, which
// may be null, becomes true if a caller in the chain asks for it: see CleanupTable.
DataSpace* FindTopLevelDataSpace(DataSpace* dataSpace, bool stopAtRetrying, OrNull<bool*> keepsHeldUnitsInOut);

// Returns what to stop for somebody who stops this unit: the program that is calling it, if he may stop that, too.
// Otherwise only the unit itself, because the program may belong to others who share the unit.
template <class MayStop> DataSpace* WhatToStop(DataSpace* dataSpace, MayStop mayStop)  // mayStop(DataSpace*)
{
    DataSpace* const program = FindTopLevelDataSpace(dataSpace, true, nullptr);
    return program && mayStop(program) ? program : dataSpace;
}
