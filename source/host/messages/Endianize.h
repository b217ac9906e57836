// Packets to hosts whose processor is little-endian.
#pragma once
#include "core/Types.h"
#include <span>

// Turns a whole packet, header and tail, in place. Data in flattened form stay as they are. A kind whose words nobody knows
// is reported; its header is turned all the same. Fields that a shorter packet doesn't have are left out.
void EndianizePacket(std::span<uint8_t> packet);
