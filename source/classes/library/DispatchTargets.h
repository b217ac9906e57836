// Who calls a method by the class of a value: no list of callers has them.
#pragma once
#include <set>

class Gexon;

// Adds the units that call the member by dispatch, its own class's or an ancestor's. Throws JQExcept. Main thread.
void CollectDispatchTargetsForDownload(Gexon* member, std::set<Gexon*>* units);
