// Why a unit cannot run, in words for people.
#pragma once
#include "components/Forward.h"
#include "core/MgErr.h"
#include <string>
#include <vector>

// Appends what isn't there yet: what is missing below the unit, also of units that it calls, or what its own flags say. A
// unit that can run has no reason. kFailureErr: the linker doesn't know it. kMemErr. Main thread.
[[nodiscard]] MgErr GetKQBrokenReasons(Gexon* unit, std::vector<std::string>* reasons);
