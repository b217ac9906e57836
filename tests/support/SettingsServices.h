// Writes the preference file, and then runs the services for paths, files and settings during a test.
#pragma once
#include "config/ConfigCoreTypes.h"
#include "config/ConfigManager.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"
#include "support/PrefFile.h"
#include <gtest/gtest.h>

// Writes the preferences under one section, then starts five services in the order of the array
// and ends them in reverse, so that each ends before those started ahead of it.
class SettingsServices {
public:
    explicit SettingsServices(const std::string& settings = "")
    {
        PutPrefs("[jqrt]\n" + settings);
        // A failed expectation doesn't leave the constructor: the other services are still
        // started, and the message names the one that failed.
        for (IServiceObject* service : m_services)
            EXPECT_EQ(service->Init(), kNoErr) << service->GetName();
    }
    ~SettingsServices()
    {
        for (auto service = std::rbegin(m_services); service != std::rend(m_services); ++service)
            EXPECT_EQ((*service)->Uninit(), kNoErr);
    }
    SettingsServices(const SettingsServices&) = delete;
    SettingsServices& operator=(const SettingsServices&) = delete;

private:
    IServiceObject* const m_services[5] = {PathManager_Service::Instance(), FileManagerService(), ConfigManagerService(),
                                           ConfigCoreTypesService(), ResourceManagerService()};
};
