// Reports which clients show panels of this engine, and how much data is exchanged with them, as arrays for the properties and methods
// of programs. Main loop only.
#pragma once
#include "components/Forward.h"
#include "core/Types.h"

// Returns an array of the type GetFPConnStatusTD, with an entry for each client and each unit that it shows.
[[nodiscard]] MgErr FPGetConnectionStatus(UHandle* array);
// Returns an entry for each client that shows the unit. *active, which may be null, is the index of the client that controls it, or -1.
[[nodiscard]] MgErr KQConnectionStatus(const Gexon* unit, UHandle* array, OrNull<int32_t*> active);
// Returns an array of the type GetFPNetLoadTD, with the traffic since the given second, for each client and for each unit that it
// shows.
[[nodiscard]] MgErr FPGetNetLoadData(uint32_t startSecondsSince1904, UHandle* array);
