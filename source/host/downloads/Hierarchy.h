// What a development host asks after it has connected: which units are here, and who calls whom.
#pragma once
#include "components/Forward.h"

class PacketBuilder;

// The different units that call the unit or refer to it in another way, without the proxies of callers elsewhere.
int32_t HierCallerCount(Gexon* unit);
void BuildHierarchy(PacketBuilder& packet);
