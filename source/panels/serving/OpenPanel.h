// Opens units that clients ask for. Main loop only.
#pragma once
#include "panels/commands/ClientCommand.h"

// Handles a client's request for a unit by its name, also for a unit that it already has. The client gets the unit with its panel, or
// the reason why not. If the unit isn't in memory it is loaded; the main loop continues meanwhile.
void OpenPanel(ClientCommand& command);
// Opens all units in memory that the panel client may see and doesn't have yet.
void OpenAllPanels(ClientCommand& command);

// Gives the client a reference to the unit; for a reentrant unit, to a clone of it. If `counted` is false, the reference doesn't keep
// the unit in memory. Returns kMemErr, or the reason why the unit can't be opened.
[[nodiscard]] MgErr PrepareRemotePanelInstance(FPServerConnection& connection, Gexon* unit, uint32_t* ref, bool counted = true);
