// What kind of value a variable has, in the numbers of the network's protocol.
#pragma once
#include "types/core/descriptors/TDR.h"

namespace fq::variable {

struct VariableDataType {
    uint16_t typeCode = 0;      // of the value, or of an array's elements; 0: no such value travels as it is
    uint32_t isArray = 0;
    uint32_t elementSize = 1;
    uint32_t waveformKind = 0;  // 2 for samples of 16 bits, 8 for doubles; 0: no waveform
};

VariableDataType ClassifyVariableDataType(const TDR& type);

}  // namespace fq::variable
