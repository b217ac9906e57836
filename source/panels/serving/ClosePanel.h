// Panels that this engine takes away from those who show them. Main loop.
#pragma once
#include "components/Forward.h"
#include "net/NCAddr.h"

// Of the unit and its clones. Its clients are told.
void CloseRemotePanelsOfKQ(Gexon* unit);
// kArgErr: nobody at that address shows it.
MgErr CloseRemotePanelForClient(Gexon* unit, const NCAddr& client);
void CloseRemotePanelOfController(OrNull<Gexon*> unit);  // of the client who operates it, if there is one
