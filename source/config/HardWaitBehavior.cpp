/*
 * Copies two settings into variables when its service starts, so that the getters need no lookup.
 * The service depends on the configuration manager and the core types, which must be running
 * first.
 */
#include "config/HardWaitBehavior.h"
#include "config/ConfigCoreTypes.h"
#include "config/ConfigManager.h"
#include "config/Settings.h"

static int32_t gHardWaitVeryHigh = 0;
static int32_t gHardWaitTimeCritical = 1;

int32_t GetHardWaitVeryHigh() { return gHardWaitVeryHigh; }
int32_t GetHardWaitTimeCritical() { return gHardWaitTimeCritical; }

class HardWaitBehavior_Service : public BasicService {
public:
    HardWaitBehavior_Service() : BasicService("HardWaitBehavior", {ConfigManagerService(), ConfigCoreTypesService()}) {}

    MgErr Init() override
    {
        gHardWaitVeryHigh = ReadSetting("HardWaitVeryHigh");
        gHardWaitTimeCritical = ReadSetting("HardWaitTimeCritical");
        // Must follow both reads, or the second would overwrite the 1.
        if (gHardWaitVeryHigh)
            gHardWaitTimeCritical = 1;
        return kNoErr;
    }
};

BasicService* HardWaitBehaviorService()
{
    static HardWaitBehavior_Service service;
    return &service;
}
