// Why a unit can't run, in words for people.
#pragma once
#include "components/Forward.h"
#include "core/MgErr.h"
#include <string>
#include <vector>

// Appends the reasons that aren't in the list yet: what is missing for the unit or for the units that it calls, or else
// what the unit's own flags say. Appends nothing if the unit can run. Returns kFailureErr if the linker doesn't know
// the unit, and kMemErr. Main thread.
[[nodiscard]] MgErr GetKQBrokenReasons(Gexon* unit, std::vector<std::string>* reasons);
