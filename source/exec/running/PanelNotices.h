// A unit that compiled code calls can wait until its panel is open, and in the end until it is closed. Panel clients are asked
// first, then the development host. Who takes the waiting clump queues it when he is done; if nobody does, it goes on at once.
#pragma once
#include "components/Forward.h"

void PanelOpenEventProc(const uint32_t args[8]);  // unit, clump, header, call counter, CalledPanelFlags
void PanelCloseEventProc(const uint32_t args[8]);  // unit, clump, header, call counter, CalledPanelFlags
void PanelLateCloseEventProc(const uint32_t args[8]);  // unit, unused, header, call counter. The call was outside code's, and nothing waits for it
