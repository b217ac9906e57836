#include "variables/packs/VariableDataType.h"
#include "types/kinds/containers/TDArrayBase.h"

namespace fq::variable {

static VariableDataType Classify(const TDR& element, bool isArray)
{
    constexpr uint32_t kWaveformHead = 48;
    const TDTypeCode code = element.GetTypeCode();
    const auto as = [&](uint32_t size, uint32_t waveformKind = 0) { return VariableDataType{uint16_t(code), isArray, size, waveformKind}; };
    if (code == kTCBoolean && !isArray)
        return as(uint32_t(element.DataSize()));
    if (code == kTCString && !isArray)
        return as(1);
    if (code >= kTCInt8 && code <= kTCFloat64)
        return as(uint32_t(element.DataSize()));
    if (element.IsInt16Waveform())
        return as(kWaveformHead, 2);
    return element.IsFloat64Waveform() ? as(kWaveformHead, 8) : VariableDataType();
}

VariableDataType ClassifyVariableDataType(const TDR& type)
{
    if (!type.IsArray())
        return Classify(type, false);
    const TDRArrayBase array(type);
    return array.GetNumDims() == 1 ? Classify(array.GetEltTD(), true) : VariableDataType();
}

}  // namespace fq::variable
