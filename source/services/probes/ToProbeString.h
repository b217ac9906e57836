// Converts data to text for probes.
#pragma once
#include "types/core/descriptors/TDR.h"
#include "types/kinds/texts/TDString.h"
#include <string>

class DSTM;
class Gexon;

std::string MakeProbeString(const TDR& type, const void* data, OrNull<const Gexon*> probed);

extern "C" {

// Called by the code of smart probes to convert a datum of the given type-map entry. If `print` is 0, the text is unchanged.
// Returns kWrongKQKindErr if the caller isn't a smart probe, with a text that says so, and kFailureErr if no printer is
// registered.
MgErr GetToProbeString(const Gexon* unit, const DSTM* types, int32_t typeIndex, const void* data, Bool32 print,
                       LStrHandle* text);

}
