// Prints messages to and from the development host on the debug stream.
#pragma once
#include "core/Types.h"
#include <span>

class RTConnection;

// Prints the message just received, or the packet that is about to be sent. Does nothing while gDebugging is off.
void PrintMessage(bool received, OrNull<const RTConnection*> connection, std::span<const uint8_t> packet = {});
