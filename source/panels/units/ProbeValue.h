// Writes values on wires, for probes that are shown on other machines.
#pragma once
#include "components/Forward.h"
#include "config/KQFlags.h"
#include "core/MgErr.h"
#include "types/core/descriptors/TDR.h"
#include <functional>

using MakeRoom = std::function<uint8_t*(uint32_t size)>;

// Writes a value; of an array only the size of each dimension. Returns false if there is nothing to send, for example for an array that
// is still empty or a view of a text. May throw.
bool WriteProbeValue(OrNull<const void*> datum, const TDR& typeOrNone, const MakeRoom& makeRoom);
bool WriteProbeOf(DataSpace* dataSpace, int32_t signalOrNone, const MakeRoom& makeRoom);  // writes the current value of a wire

// Sets the state that a host or debugger gives the unit. The state includes whether values on the unit's wires are kept; after an error
// they aren't.
MgErr SetAfterProbesOf(Gexon* unit, KQInstrState state);
