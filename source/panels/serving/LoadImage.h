// Units that a remote debugger sends: probes for the wires of others, or what he wants to have here.
#pragma once
#include "panels/commands/ClientCommand.h"

// Loads it, for which the loop goes on, and tells him its number, or why not. It goes with him.
void LoadKQFromMemImage(ClientCommand& command);
