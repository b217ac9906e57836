// The test set: the list of a context's loaded units. A unit comes after all units that it calls, unless the calls form
// a cycle. JQContext knows both ends of the list. Main thread.
#pragma once
#include "units/Gexon.h"

// Adds the unit to the test set of its context. If the unit has no context, or is in a test set already, this is
// reported and nothing changes.
void AddKQToTestSet(Gexon* unit);
bool RemoveKQFromTestSet(Gexon* unit);  // returns false if the unit was in no test set

// Returns whether the unit is in any context's test set. Any pointer may be passed, also one to a deleted unit.
bool IsValidKQ(OrNull<const Gexon*> unit);
bool IsLiveDataSpace(OrNull<const DataSpace*> dataSpace);  // also accepts any pointer
Gexon* FindKQByName(const std::string& name);  // a name of one part, in the main context; null if there is no such unit
bool KQOwnsDataSpace(const Gexon* unit, const DSHeader* header);
