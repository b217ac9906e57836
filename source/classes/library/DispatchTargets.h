// Finds the units that call a method by dispatch. They aren't in the method's list of callers.
#pragma once
#include <set>

class Gexon;

// Adds the units that call the member by dispatch, through its own class or an ancestor. Throws JQExcept. Main thread.
void CollectDispatchTargetsForDownload(Gexon* member, std::set<Gexon*>* units);
