// Finds the refnums in a value, by its type.
#pragma once
#include "services/events/EventOracle.h"

using WantedRefs = std::vector<uint32_t>;

// Appends the refnums in the value. Without a type, the address itself is the source and is appended. A type without
// refnums, or an array with several dimensions, is reported and gives kArgErr.
[[nodiscard]] MgErr CollectRefs(const TDR& typeOrNone, const void* valueOrSource, WantedRefs* refsInOut);
// Whether programs can register for such events of this source. Returns kNotInThisSystemErr for panel events, and
// kBadAppRefErr or kBadKQRefErr if the source no longer exists.
[[nodiscard]] MgErr CheckEventSource(const EventKind& kind, EventRef ref);
