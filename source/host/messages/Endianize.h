// Converts packets for hosts with a little-endian processor.
#pragma once
#include "core/Types.h"
#include <span>

// Converts a whole packet, header and tail, in place. Flattened data are left unchanged. An unknown kind of message is reported, and
// only its header is converted. If the packet is too short for some fields of its kind, they are skipped.
void EndianizePacket(std::span<uint8_t> packet);
