// What remote debuggers can see: the units of a context, including those that it loads later. Main loop only.
#pragma once
#include "panels/commands/ClientCommand.h"
#include "server/refs/KQRefOpenHook.h"

// Notifies the debugger behind the channel of what the unit does, and of changes to its breakpoints and other marks.
[[nodiscard]] MgErr ObserveForDebugger(OrNull<fq::jq::remoteobject::RChannel*> channel, Gexon* unit);  // returns kMemErr

// Call when the debugger opens or closes the unit's panel. Returns kArgErr if the debugger doesn't have the unit, or kMemErr.
MgErr ShowToDebugger(FPServerConnection& connection, OrNull<Gexon*> unit, bool shows);

void SendDbgKQs(ClientCommand& command);  // sends all units that the debugger doesn't have yet, and their libraries
void SendSubKQs(FPServerConnection& connection);  // sends clones of the units that the debugger has
// Call when the debugger has received the last of the units sent. Clones are sent after all other units; then the debugger is told that
// it has everything.
void LastUnitHasCome(FPServerConnection& connection, bool wasClone);
// Call if the last unit is taken off the connection before it has arrived. The units before it have been sent.
void LastUnitWontCome(FPServerConnection& connection, const ServedUnit& last);
void SayThatAllHaveCome(FPServerConnection& connection);

// Makes a program that opens a unit wait until the context's debugger has received the unit, and could set breakpoints in it.
IKQRefOpenHook* GetRDKQRefs();
