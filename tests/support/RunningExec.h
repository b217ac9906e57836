// Runs the execution system with the settings that a test gives it.
#pragma once
#include "config/HardWaitBehavior.h"
#include "core/signals/Occurrence.h"
#include "exec/systems/ESystem.h"
#include "support/SettingsServices.h"

// Starts hard-wait behavior, occurrences and the execution system in that order, and ends them in
// reverse. The settings services enclose them all, because a member is built before the
// constructor's body and destroyed after the destructor's.
class RunningExec {
public:
    explicit RunningExec(const std::string& settings = "") : m_settings(settings)
    {
        EXPECT_EQ(HardWaitBehaviorService()->Init(), kNoErr);
        EXPECT_EQ(OccurrenceManagerService()->Init(), kNoErr);
        EXPECT_EQ(InitExec(), kNoErr);
    }
    ~RunningExec()
    {
        UninitExec();
        EXPECT_EQ(OccurrenceManagerService()->Uninit(), kNoErr);
        EXPECT_EQ(HardWaitBehaviorService()->Uninit(), kNoErr);
    }

private:
    SettingsServices m_settings;
};
