// The loaded units of a context, chained: the test set. A unit stands behind all that it calls, as far as calls don't go
// in circles. JQContext knows both ends. Main thread.
#pragma once
#include "units/Gexon.h"

// Into the test set of the unit's context. A unit without context, or one that is in a set, is reported and left alone.
void AddKQToTestSet(Gexon* unit);
bool RemoveKQFromTestSet(Gexon* unit);  // false: it was in none

// Whether any context has such a unit; any pointer may be asked about.
bool IsValidKQ(OrNull<const Gexon*> unit);
bool IsLiveDataSpace(OrNull<const DataSpace*> dataSpace);  // the same for data spaces
Gexon* FindKQByName(const std::string& name);  // of one part, in the main context; null: none
bool KQOwnsDataSpace(const Gexon* unit, const DSHeader* header);
