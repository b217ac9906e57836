// Units that clients ask for. Main loop.
#pragma once
#include "panels/commands/ClientCommand.h"

// A client asks for a unit by its name, or once more for one that he has. He gets it with its panel, or hears why not. A unit that isn't
// in memory is loaded: until that is done the loop goes on.
void OpenPanel(ClientCommand& command);
void OpenAllPanels(ClientCommand& command);  // of units in memory that a panel client may see, and hasn't got

// The unit under a number of the connection's; of a reentrant one a clone. Uncounted: it doesn't keep the unit. kMemErr, or why it can't
// be opened.
[[nodiscard]] MgErr PrepareRemotePanelInstance(FPServerConnection& connection, Gexon* unit, uint32_t* ref, bool counted = true);
