// Checks the first run of a unit's code, in which the code prepares the unit's data. The code
// writes to the offsets for which it was compiled, and the file doesn't tell how far they reach. If
// the unit's type in the file is damaged, these offsets can lie behind the data, in other memory.
// Therefore spare room is allocated behind the data, and checked afterwards.
#pragma once
#include "core/Types.h"

class DataSpace;

// If the type in the file is damaged, the code writes behind the data, by a field or a record. This room catches that.
constexpr uint32_t kRoomForFirstInit = 1024;

// Calls CodeInitCodePtrsMsg and CodeSetExecSystemMsg for a unit that has just been read. Returns false
// if the unit's code was compiled for longer data, and so must not run.
bool FirstInitKeepsToData(DataSpace* dataSpace);
