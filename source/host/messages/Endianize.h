// Converts packets for hosts with a little-endian processor.
#pragma once
#include "core/Types.h"
#include <span>

// Converts a whole packet, header and tail, in place. Flattened data are left unchanged. For an unknown kind of message, that is
// reported, and only the header is converted. A packet may be too short for all fields of its kind.
void EndianizePacket(std::span<uint8_t> packet);
