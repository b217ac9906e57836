// A unit that compiled code calls can wait until its panel is open, and at the end until it is
// closed. These functions offer the waiting clump to the panel clients first, then to the
// development host. The one that accepts it queues the clump when the panel is ready. If none does,
// the clump continues at once.
#pragma once
#include "components/Forward.h"

void PanelOpenEventProc(const uint32_t args[8]);   // args: unit, clump, header, call counter, panelWord
void PanelCloseEventProc(const uint32_t args[8]);  // args: unit, clump, header, call counter, panelWord
// For calls from outside code, where no clump waits for the panel. args: unit, unused, header, call
// counter.
void PanelLateCloseEventProc(const uint32_t args[8]);
