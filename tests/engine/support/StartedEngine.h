// The engine with all its services up and no main loop: events are dispatched by the test.
#pragma once
#include "app/interfaces/JQMGAppInterface.h"
#include "app/start/StartUp.h"
#include "app/events/MainLoop.h"
#include "app/events/WEventQueue.h"
#include "app/events/Window.h"
#include "diagnostics/DebugTools.h"
#include <gtest/gtest.h>

class StartedEngine : public testing::Test {
protected:
    StartedEngine() : m_core(CoreSteps()), m_support(SupportSteps()) { gMGApp = JQMGAppInterfaceGet(); }

    void SetUp() override
    {
        ASSERT_EQ(m_core.Start(), 0) << m_core.FailedStep();
        ASSERT_EQ(m_support.Start(), 0) << m_support.FailedStep();
        MainLoop_Default::Inst()->CancelStop();  // an engine that was stopped in this process before stays so until the next start
        gAppInitialized = 1;                     // events wait until then
        for (WEvent endOfLaunch; WGetNextEvent(&endOfLaunch);) {
        }
    }

    void TearDown() override
    {
        gAppInitialized = 0;
        m_support.Stop();
        m_core.Stop();
        ReleaseDbgInfoSettings(&gDbgInfoSettings);  // the log writes until the program's end; the next engine opens its own
    }

private:
    StartSequence m_core, m_support;
};
