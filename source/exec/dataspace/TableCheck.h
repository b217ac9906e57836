// What a unit's file says of its data is looked at once, when it has been read and before anything is linked. From then on execution,
// panels, debuggers and the linker believe it.
#pragma once
#include <string>

class DataSpace;

// What of it doesn't fit the rest, for people; empty: all fits. The data space is as the file has it, and its unit has its code and
// connector pane already.
std::string FindMisfit(DataSpace* dataSpace);
