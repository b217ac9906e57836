// Checks the tables in a unit's file once, after reading the file and before linking. Afterwards
// execution, panels, debuggers and the linker rely on these tables.
#pragma once
#include <string>

class DataSpace;

// Returns a description of the first inconsistency, for people to read, or an empty string. The
// data space must be as it was read from the file, and its unit must already have its code and
// connector pane.
std::string FindMisfit(DataSpace* dataSpace);
