// Values on wires, for probes that are displayed elsewhere.
#pragma once
#include "components/Forward.h"
#include "config/KQFlags.h"
#include "core/MgErr.h"
#include "types/core/descriptors/TDR.h"
#include <functional>

using MakeRoom = std::function<uint8_t*(uint32_t size)>;

// Of an array only the size of each dimension. False: there is nothing that could be sent, as of an array that is still empty, or
// of a view of a text. Throws.
bool WriteProbeValue(OrNull<const void*> datum, const TDR& typeOrNone, const MakeRoom& makeRoom);
bool WriteProbeOf(DataSpace* dataSpace, int32_t signalOrNone, const MakeRoom& makeRoom);  // what is on its wire now

// The state that a host or debugger gives the unit, which says whether values on its wires are kept. After an error they aren't.
MgErr SetAfterProbesOf(Gexon* unit, KQInstrState state);
