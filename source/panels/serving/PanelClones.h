// Clients that show the same reentrant unit don't affect each other: each has a clone of its own, which is deleted with the client's
// reference. Main loop only.
#pragma once
#include "core/MgErr.h"
#include <cstdint>

// Makes a clone of the unit that the reference leads to. Returns kMemErr.
[[nodiscard]] MgErr TakePanelClone(uint32_t ref);
// Deletes the clone, and releases the reference. A clone that is still running is stopped first. With `now` this function waits for its
// end, while the main loop continues; else the rest is done when the clone has ended.
void GiveBackPanelClone(uint32_t ref, bool now);
