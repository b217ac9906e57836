// What a unit that a host downloads may bring along.
#pragma once
#include <set>

class Gexon;

// Adds the units that call the member by dispatch, its own class's or an ancestor's. Throws JQExcept. Main thread.
void CollectDispatchTargetsForDownload(Gexon* member, std::set<Gexon*>* units);
