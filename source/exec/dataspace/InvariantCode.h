// Code of a unit whose results stay the same for all its runs. It runs once, after the unit was reserved.
#pragma once
#include "exec/dataspace/DSHeader.h"

extern int32_t gRunKQInvariantCodeEnabled;

bool KQRunInvariantCode(DataSpace* dataSpace);   // false: it has been queued, and KQInvariantCodeDone will say
bool KQInvariantCodeDone(DataSpace* dataSpace);
DataSpace* GetInvariantDataSpace();              // one whose code runs now, or null
