// Loads units that a remote debugger sends: probes for the wires of other units, or units that it wants to have on this target.
#pragma once
#include "panels/commands/ClientCommand.h"

// Loads the unit while the main loop continues, and sends the debugger its number, or the error. The unit is unloaded when the debugger
// disconnects.
void LoadKQFromMemImage(ClientCommand& command);
