// Opens and closes the panel of a unit that compiled code calls, at the client that controls the calling unit's panel. Main loop only.
#pragma once
#include "components/Forward.h"

// Parameters and results are those of IRemotePanel.
bool OpenSubPanel(Gexon* unit, OrNull<QElement*> waiting, uint32_t panelWord);
bool CloseSubPanel(Gexon* unit, OrNull<QElement*> waiting);
