// A unit's code prepares its data for the first time. It writes at the places that it was compiled for, and nothing in the file says how
// far they reach: with a type that is damaged they end behind the data, in others' memory. So there is room, and a look at it.
#pragma once
#include "core/Types.h"

class DataSpace;

constexpr uint32_t kRoomForFirstInit = 1024;  // behind data that come from a file. Damage shifts the rest by a field or a record

// CodeSetExecSystemMsg for a unit that has just been read. False: its code was compiled for longer data, and mustn't run.
bool FirstInitKeepsToData(DataSpace* dataSpace);
