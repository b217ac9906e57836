// Who shows panels of this engine, and how much travels between them: arrays for properties and methods of programs. Main loop.
#pragma once
#include "components/Forward.h"
#include "core/Types.h"

// The array is of the type GetFPConnStatusTD: each client with each unit that he shows.
[[nodiscard]] MgErr FPGetConnectionStatus(UHandle* array);
// Those who show one unit. *active, which may be null: which of them controls it; -1: none.
[[nodiscard]] MgErr KQConnectionStatus(const Gexon* unit, UHandle* array, OrNull<int32_t*> active);
// GetFPNetLoadTD: what has passed since that second for each client, and for each unit that he shows.
[[nodiscard]] MgErr FPGetNetLoadData(uint32_t startSecondsSince1904, UHandle* array);
