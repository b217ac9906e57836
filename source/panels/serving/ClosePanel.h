// Closes panels that clients show. Main loop only.
#pragma once
#include "components/Forward.h"
#include "net/NCAddr.h"

// Closes the panels of the unit and its clones, and tells the clients.
void CloseRemotePanelsOfKQ(Gexon* unit);
// Returns kArgErr if no client at that address shows the unit.
MgErr CloseRemotePanelForClient(Gexon* unit, const NCAddr& client);
void CloseRemotePanelOfController(OrNull<Gexon*> unit);  // closes the panel of the client that controls it, if any
