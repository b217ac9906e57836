/*
 * Registers the tables of text, number and path types when the service starts, and removes the
 * same tables when it ends. It depends on the configuration manager's service because that one
 * sets up the registry that the tables go into.
 */
#include "config/ConfigCoreTypes.h"
#include "config/ConfigManager.h"
#include "files/paths/PathFunctions.h"

namespace {

class ConfigCoreTypes_Service : public BasicService {
public:
    ConfigCoreTypes_Service() : BasicService("ConfigCoreTypes", {PathManager_Service::Instance(), ConfigManagerService()}) {}

    MgErr Init() override
    {
        for (auto types : kTypes)
            RegisterConfigTypes(types());
        return kNoErr;
    }
    MgErr Uninit() override
    {
        for (auto types : kTypes)
            UnregisterConfigTypes(types());
        return kNoErr;
    }

private:
    static constexpr std::span<const ConfigTypeEntry> (*kTypes[])() = {ConfigTextTypes, ConfigNumberTypes, ConfigPathTypes};
};

}  // namespace

BasicService* ConfigCoreTypesService()
{
    static ConfigCoreTypes_Service service;
    return &service;
}
