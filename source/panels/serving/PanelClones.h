// Clients who show the same reentrant unit don't see each other: each has a clone of his own, which ends with his reference. Main loop.
#pragma once
#include "core/MgErr.h"
#include <cstdint>

// Of the unit that the reference leads to. kMemErr
[[nodiscard]] MgErr TakePanelClone(uint32_t ref);
// Releases the reference, too. A clone that still runs is stopped, for which the loop goes on: now, or as soon as the caller is done.
void GiveBackPanelClone(uint32_t ref, bool now);
