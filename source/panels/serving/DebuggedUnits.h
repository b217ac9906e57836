// What remote debuggers get to see: the units of a context, and those that it loads later. Main loop.
#pragma once
#include "panels/commands/ClientCommand.h"
#include "server/refs/KQRefOpenHook.h"

// Who is behind the channel hears what the unit does, and what happens to its marks.
[[nodiscard]] MgErr ObserveForDebugger(OrNull<fq::jq::remoteobject::RChannel*> channel, Gexon* unit);  // kMemErr

// He opens the unit's panel, or closes it. kArgErr: he hasn't got the unit. kMemErr
MgErr ShowToDebugger(FPServerConnection& connection, OrNull<Gexon*> unit, bool shows);

void SendDbgKQs(ClientCommand& command);  // all units that he hasn't got, and their libraries
void SendSubKQs(FPServerConnection& connection);  // clones of the units that he has
// He has got the last one of those that were sent. Clones come behind all others; after them he hears that this is all.
void LastUnitHasCome(FPServerConnection& connection, bool wasClone);
void LastUnitWontCome(FPServerConnection& connection, const ServedUnit& last);  // it leaves him; those before it have been sent
void SayThatAllHaveCome(FPServerConnection& connection);

// A program that opens a unit waits until who debugs its context has got it, and may have marked something in it.
IKQRefOpenHook* GetRDKQRefs();
