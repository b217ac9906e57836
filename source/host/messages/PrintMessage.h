// Messages to and from the development host as lines on the debug stream.
#pragma once
#include "core/Types.h"
#include <span>

class RTConnection;

// The message just received, or the packet that is about to be written. Nothing happens while gDebugging is off.
void PrintMessage(bool received, OrNull<const RTConnection*> connection, std::span<const uint8_t> packet = {});
