// What remote debuggers get to see: the units of a context, and those that it loads later. Main loop.
#pragma once
#include "panels/commands/ClientCommand.h"
#include "server/KQRefOpenHook.h"

// Who is behind the channel hears what the unit does, and what happens to its marks.
[[nodiscard]] MgErr ObserveForDebugger(fq::jq::remoteobject::RChannel* channel, Gexon* unit);  // kMemErr

// He opens the unit's panel, or closes it. kArgErr: he hasn't got the unit. kMemErr
MgErr ShowToDebugger(FPServerConnection& connection, Gexon* unit, bool shows);

void SendDbgKQs(ClientCommand& command);  // all units that he hasn't got
// Clones of reentrant units, once he has got all others; when there are none, or no more, he hears that this is all.
void SendSubKQs(FPServerConnection& connection);
void SayThatAllHaveCome(FPServerConnection& connection);

// A program that opens a unit waits until who debugs its context has got it, and may have marked something in it.
IKQRefOpenHook* GetRDKQRefs();
