// The execution system runs, with the settings that a test gives it.
#pragma once
#include "config/HardWaitBehavior.h"
#include "core/signals/Occurrence.h"
#include "exec/systems/ESystem.h"
#include "support/SettingsServices.h"

// For a test that has settings already.
class RunningExecServices {
public:
    RunningExecServices()
    {
        EXPECT_EQ(HardWaitBehaviorService()->Init(), kNoErr);
        EXPECT_EQ(OccurrenceManagerService()->Init(), kNoErr);
        EXPECT_EQ(InitExec(), kNoErr);
    }
    ~RunningExecServices()
    {
        UninitExec();
        EXPECT_EQ(OccurrenceManagerService()->Uninit(), kNoErr);
        EXPECT_EQ(HardWaitBehaviorService()->Uninit(), kNoErr);
    }
    RunningExecServices(const RunningExecServices&) = delete;
};

class RunningExec {
public:
    explicit RunningExec(const std::string& settings = "") : m_settings(settings) {}

private:
    SettingsServices m_settings;
    RunningExecServices m_services;
};
