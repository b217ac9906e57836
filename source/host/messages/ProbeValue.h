// The value on a wire, for a probe that the development host displays.
#pragma once
#include "types/core/descriptors/TDR.h"

class PacketBuilder;

// Of an array only the size of each dimension. False: there is nothing that could be sent, as of an array that is still empty,
// or of a view of a text. Throws.
bool WriteProbeValue(PacketBuilder& packet, const void* datum, const TDR& type, int32_t probe);

// The packets of a probe whose value has changed, and of one that the host asks for.
void BuildAutoProbeValue(PacketBuilder& packet);
void BuildAskedProbeValue(PacketBuilder& packet);
