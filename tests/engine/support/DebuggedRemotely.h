// An engine to which remote debuggers may come. They debug only applications, so its settings need RTTarget.LaunchAppAtBoot.
#pragma once
#include "context/ContextApi.h"
#include "context/ContextHelpers.h"
#include "context/ContextImports.h"
#include "net/Locator.h"
#include "panels/connection/RDListener.h"
#include <gtest/gtest.h>

template <class Engine> class DebuggedRemotely : public Engine {
protected:
    using Engine::Engine;

    void SetUp() override
    {
        Engine::SetUp();
        LetDebuggersCome();
    }
    void TearDown() override
    {
        gAppFacts.boundAppWantsRemoteDebug = false;
        Engine::TearDown();
    }

    void LetDebuggersCome()
    {
        gAppFacts.boundAppWantsRemoteDebug = true;
        JQContextRemoteDebugAppHelper* const helper = GetMyComputerJQContext()->RemoteDebug();
        helper->Init();
        ASSERT_EQ(helper->StartRemoteDebugProtocol(), kNoErr) << this->Lines();
    }

private:
    const Locator m_locator;  // debuggers find the engine by it
};
