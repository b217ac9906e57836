// The refnums in a value whose type says where they are.
#pragma once
#include "services/events/EventOracle.h"

using WantedRefs = std::vector<uint32_t>;

// Without a type, the address itself stands for the source. kArgErr, reported: a type that holds no refnums, or an array with
// several dimensions
[[nodiscard]] MgErr CollectRefs(const TDR& typeOrNone, const void* valueOrSource, WantedRefs* refsInOut);  // without a type the address itself is the ref
// Whether programs can wait for such events of that source. kNotInThisSystemErr: of panels; kBadAppRefErr, kBadKQRefErr: it is gone
[[nodiscard]] MgErr CheckEventSource(const EventKind& kind, EventRef ref);
