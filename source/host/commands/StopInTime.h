// Programs are stopped before a host removes them. One that never looks whether it is stopped would keep him, and after him all others: so
// nobody waits for it for long, and it stays.
#pragma once
#include "core/MgErr.h"
#include <vector>

class DataSpace;
class Gexon;
class JQContext;

bool IsHeld(const Gexon* unit);          // whatever the host closes: the engine's own program, or one that another just calls
bool IsHeldByOthers(const Gexon* unit);  // the engine's own program isn't, if only the engine holds it

// Of units and all their clones, callees first. A clone by itself has none: it runs for its caller.
std::vector<DataSpace*> RunsOf(const std::vector<const Gexon*>& units);

// These return kWrongStateErr when that takes too long, and the console names what doesn't end. The main loop goes on meanwhile.
[[nodiscard]] MgErr WaitForStopped(const JQContext* context);  // whatever has been stopped there
[[nodiscard]] MgErr StopInTime(const std::vector<DataSpace*>& running, const JQContext* context);
[[nodiscard]] MgErr StopInTime(const Gexon* unit);  // also its clones
bool IsStopping(const Gexon* unit);                 // it, or a clone, hasn't ended yet
