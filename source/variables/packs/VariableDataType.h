// The type of a variable's values, in the codes of the network protocol.
#pragma once
#include "types/core/descriptors/TDR.h"

namespace fq::variable {

struct VariableDataType {
    uint16_t typeCode = 0;      // of the value, or of an array's elements; 0 if the protocol has no code for it
    uint32_t isArray = 0;
    uint32_t elementSize = 1;
    uint32_t waveformKind = 0;  // 2 for samples of 16 bits, 8 for doubles; 0 if it is no waveform
};

VariableDataType ClassifyVariableDataType(const TDR& type);

}  // namespace fq::variable
