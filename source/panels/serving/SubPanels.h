// A unit that compiled code calls opens its panel, or closes it. Who operates the calling unit's panel gets to see it. Main loop.
#pragma once
#include "components/Forward.h"

// Both as in IRemotePanel.
bool OpenSubPanel(Gexon* unit, OrNull<QElement*> waiting, CalledPanelFlags panelWord);
bool CloseSubPanel(Gexon* unit, OrNull<QElement*> waiting);
