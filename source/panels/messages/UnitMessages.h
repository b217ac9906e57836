// Messages to clients about the units that they have open. These functions return what FPConnection::SendPacket returns. Main loop
// only.
#pragma once
#include "panels/serving/FPServerConnection.h"

// Tells the client that the unit or panel it has asked for can't be sent. If there is no memory for that, the connection ends, since
// the client would wait for ever.
void SendRefusal(FPServerConnection& connection, uint32_t answeredSequence, MgErr why, const std::string& nameOrNone);
// Sends the unit with its panel. Debuggers are notified of its changes from then on.
MgErr SendKQDownloadInfo(FPServerConnection& connection, uint32_t ref, uint32_t answeredSequence);
MgErr SendKQState(FPServerConnection& connection, uint32_t ref);
// Sends the values of all elements, with the contents of their charts. Debuggers only get them while the unit is idle or its panel is
// open.
MgErr SendAllControlValues(FPServerConnection& connection, uint32_t ref);
// Tells debuggers that have the unit's panel open that a node has put new values on these wires. Any thread may call it.
void SendProbeValues(const DSHeader& header, int32_t firstSignalOrNone, int32_t count);
// Returns the size of the data that hold a debugger's marks for all nodes, in messages from and to the debugger.
uint32_t SizeOfNodeFlags(const DSHeader& header);
