// Runs the services for settings during a test.
#pragma once
#include "config/ConfigCoreTypes.h"
#include "config/ConfigManager.h"
#include "config/ConfigUITypes.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathFunctions.h"
#include "support/PrefFile.h"
#include <gtest/gtest.h>

class ConfigServices : public testing::Test {
protected:
    void SetUp() override
    {
        // ASSERT ends SetUp at the first failure, so later services don't start on top of it.
        for (IServiceObject* service : m_services)
            ASSERT_EQ(service->Init(), kNoErr) << service->GetName();
    }
    void TearDown() override
    {
        // EXPECT lets the others stop even if one fails.
        for (auto service = std::rbegin(m_services); service != std::rend(m_services); ++service)
            EXPECT_EQ((*service)->Uninit(), kNoErr);
    }

private:
    // The types can register only while the config manager runs, so their services follow it, and
    // TearDown goes backwards.
    IServiceObject* const m_services[5] = {PathManager_Service::Instance(), FileManagerService(), ConfigManagerService(),
                                           ConfigCoreTypesService(), ConfigUITypesService()};
};
