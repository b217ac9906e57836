// Stops programs before a host removes them. A program that never checks whether it is stopped could block this host, and all others
// after it. So the functions only wait for a short time, and such a program remains loaded.
#pragma once
#include "core/MgErr.h"
#include <vector>

class DataSpace;
class Gexon;
class JQContext;

// True if the unit must stay whatever the host closes: it is the engine's own program, or is being called by another one.
bool IsHeld(const Gexon* unit);
// As IsHeld, but ignores that the engine holds its own program, and that programs call the unit by references in their diagrams. If the unit
// was opened, too, these calls can't be told from others.
bool IsHeldByOthers(const Gexon* unit);

// Returns the data spaces in which the units and all their clones run, callees first. A clone in `units` adds none of its own: it runs
// for its caller.
std::vector<DataSpace*> RunsOf(const std::vector<const Gexon*>& units);

constexpr uint32_t kPatienceOfHostsMs = 30'000;

// These functions return kWrongStateErr if it takes too long; the console then names the programs that don't end. The main loop
// continues meanwhile.
[[nodiscard]] MgErr WaitForStopped(const JQContext* context);  // waits for everything in the context that was stopped
MgErr NameWhatDoesntEnd(const JQContext* context);             // for those who have waited themselves
[[nodiscard]] MgErr StopInTime(const std::vector<DataSpace*>& running, const JQContext* context);
[[nodiscard]] MgErr StopInTime(const Gexon* unit);  // including its clones
bool IsStopping(const Gexon* unit);                 // true if it or a clone was stopped but hasn't ended yet
