// Answers the development host's first questions: which units are loaded here, and which units call them.
#pragma once
#include "components/Forward.h"

class PacketBuilder;

// Returns the number of different units that call the unit or refer to it in another way. Proxies for callers on other machines don't
// count.
int32_t HierCallerCount(Gexon* unit);
void BuildHierarchy(PacketBuilder& packet);
