// Code of a unit whose results stay the same for all its runs. It runs once, after the unit was reserved.
#pragma once
#include "exec/dataspace/DSHeader.h"

extern int32_t gRunKQInvariantCodeEnabled;

bool KQRunInvariantCode(DataSpace* dataSpace);   // false: it has been queued, and KQInvariantCodeDone will say
bool KQInvariantCodeDone(DataSpace* dataSpace);
DataSpace* GetInvariantDataSpace();              // the latest whose code runs now, or null
DataSpace* GetAwaitedInvariantDataSpace();       // the same for those that the calling thread waits for
