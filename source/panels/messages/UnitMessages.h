// What clients are told about the units that they have open. Each answers as SendPacket does. Main loop.
#pragma once
#include "panels/serving/FPServerConnection.h"

// A unit or panel that the client has asked for doesn't come. Without memory to say so the connection ends: he would wait for ever.
void SendRefusal(FPServerConnection& connection, uint32_t answeredSequence, MgErr why, const std::string& nameOrNone);
// The unit with its panel. Debuggers hear of its changes from then on.
MgErr SendKQDownloadInfo(FPServerConnection& connection, uint32_t ref, uint32_t answeredSequence);
MgErr SendKQState(FPServerConnection& connection, uint32_t ref);
// The values of all elements, with what their charts show. To a debugger only while the unit is idle or its panel is open.
MgErr SendAllControlValues(FPServerConnection& connection, uint32_t ref);
// To the debuggers who have the unit's panel open: a node has brought new values on these wires. Any thread
void SendProbeValues(const DSHeader& header, int32_t firstSignalOrNone, int32_t count);
// Of the data that tell the debugger's marks of all nodes, in either direction.
uint32_t SizeOfNodeFlags(const DSHeader& header);
