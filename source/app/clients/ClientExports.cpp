#include "app/clients/ClientExports.h"
#include "app/start/StartUp.h"
#include "core/DebugStream.h"
#include "types/core/variants/DataVersion.h"

#define CLASS_INSTANCE_COOKIE_CALL(name) \
    MgErr name(...) \
    { \
        DBG_REPORT(kDWarn, "Why calling " #name " without UDClass or JQInDark being supported?"); \
        return kNotSupportedErr; \
    }
CLASS_INSTANCE_COOKIE_CALLS(CLASS_INSTANCE_COOKIE_CALL)

int32_t _CompatibleWithQuormexVersion(uint32_t version, OrNull<uint32_t*> engineVersion)
{
    constexpr uint32_t kMajorAndMinor = 0xFFF00000, kStage = 0xF000, kRelease = 0x8000;
    if (engineVersion)
        *engineVersion = gAppInitialized ? gJQAPIVersion : 0;
    const auto isRelease = [](uint32_t word) { return (word & kStage) == kRelease; };
    return version == gJQAPIVersion || (isRelease(version) && isRelease(gJQAPIVersion) && !((version ^ gJQAPIVersion) & kMajorAndMinor));
}

int32_t InitUIThreadClient() { return 0; }
MgErr GetClientJQContext(...) { return kNotSupportedErr; }
int32_t JustInTimeAdvice(uint32_t, uint32_t, uint32_t) { return 0; }
