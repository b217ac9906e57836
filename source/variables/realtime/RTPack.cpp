/*
 * Names the attributes for real-time buffers and checks their values. validateAttributes asks
 * Check for the first rule that a variable breaks, and Check reads the attributes as optional
 * numbers, so that a missing number breaks no rule.
 */
#include "variables/realtime/RTPack.h"
#include "types/kinds/containers/TDArrayBase.h"
#include <optional>

namespace fq::variable {

static constexpr char kName[] = "Real-Time Features", kNetwork[] = "Network";
// Check looks these up by the same texts, so change both together.
static constexpr PackAttribute kAttributes[] = {{"UseBuffering"}, {"BufferLength"}, {"ArrayLength"}, {"DatapointsInWaveform"}};

RTFeaturePack::RTFeaturePack() : AttributeFeaturePack(kName, kAttributes) {}

// Returns the attribute's number, or 0 if its text has none. Returns no value if there is no such attribute.
static std::optional<int32_t> NumberAt(const Variable& variable, const char* pack, const char* attribute)
{
    int32_t value = 0;
    // The key joins both names, as in "Real-Time Features:BufferLength".
    const bool found = variable.getAttribute((std::string(pack) + ":" + attribute).c_str(), value);
    return found ? std::optional(value) : std::nullopt;
}

static bool IsAtMost(const std::optional<int32_t>& value, int32_t limit) { return value && *value <= limit; }

// Returns false if the variable is also buffered on the network and its values don't fit there.
static bool FitsNetwork(const Variable& variable, const std::optional<int32_t>& value, const char* attribute)
{
    const bool isBuffered = VariableTypeName(variable) == kNetwork && GetFeaturePackBooleanAttribute(variable, kNetwork, "UseBuffering");
    const std::optional<int32_t> room = isBuffered ? NumberAt(variable, kNetwork, attribute) : std::nullopt;
    // Equal sizes fit. With 50 on the network and 100 here, the result is false.
    return !room || !value || *room >= *value;
}

static int32_t Check(const Variable& variable)
{
    // The length matters only while buffering is on: 1 fails, and 2 passes.
    if (GetFeaturePackBooleanAttribute(variable, kName, "UseBuffering") && IsAtMost(NumberAt(variable, kName, "BufferLength"), 1))
        return kBufferLengthErr;
    const TDR& type = GetVariableDataType(variable);
    const bool isArray = type.IsArrayOnly();
    // Array interfaces count here, so the samples of their waveforms are checked, while the tests
    // of the length are for plain arrays only.
    const TDR element = isArray || type.IsArrayInterface() ? TDRArrayBase(type).GetEltTD() : type;
    const std::optional<int32_t> length = NumberAt(variable, kName, "ArrayLength"), points = NumberAt(variable, kName, "DatapointsInWaveform");
    if (isArray && IsAtMost(length, 1))
        return kArrayLengthErr;
    if (isArray && !FitsNetwork(variable, length, "ElemSize"))
        return kNetworkBufferTooSmallErr;
    if (element.IsAnalogWaveform() && IsAtMost(points, 0))
        return kPointsErr;
    return element.IsAnalogWaveform() && !FitsNetwork(variable, points, "PointsPerWaveform") ? kNetworkBufferTooSmallErr : kNoErr;
}

bool RTFeaturePack::validateAttributes(const Variable& variable, int32_t& error) const
{
    const int32_t code = Check(variable);
    // error keeps its former value if no rule is broken.
    if (code)
        error = code;
    return !code;
}

}  // namespace fq::variable
