#include "variables/packs/GlobalPack.h"
#include "hyx/osdep/NumberText.h"

namespace fq::variable {

bool GlobalFeaturePack::validateAttributes(const Variable& variable, int32_t& error) const
{
    error = 0;
    const AttributeLookup timestamps = GetFeaturePackAttribute(variable, kName, kTimestamps);
    if (!timestamps.value.empty())
        (void)hyx::osdep::StringToBoolean(timestamps.value);
    return true;
}

// In old versions all global variables had time stamps.
void GlobalFeaturePack::mutateVariableAttributes(uint32_t version, Variable* variable) const
{
    constexpr uint32_t kLastWithoutChoice = 0x08102018;
    if (version <= kLastWithoutChoice)
        SetFeaturePackAttribute(variable, kName, kTimestamps, "True");
}

}  // namespace fq::variable
