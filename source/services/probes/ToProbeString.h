// Data as text, for probes.
#pragma once
#include "types/core/descriptors/TDR.h"
#include "types/kinds/texts/TDString.h"
#include <string>

class DSTM;
class Gexon;

std::string MakeProbeString(const TDR& type, const void* data, OrNull<const Gexon*> probed);

extern "C" {

// What the code of smart probes calls for a datum of that type-map entry. Unless asked to print, the text stays.
// kWrongKQKindErr: another unit calls, and gets a text that says so; kFailureErr: nobody prints.
MgErr GetToProbeString(const Gexon* unit, const DSTM* types, int32_t typeIndex, const void* data, Bool32 print,
                       LStrHandle* text);

}
