// An application context that clients reach over sockets. The test's thread is the main loop.
#pragma once
#include "config/Settings.h"
#include "context/ContextTesting.h"
#include "core/threads/ThThread.h"
#include "net/MessageConnection.h"
#include "net/NetFixture.h"
#include "support/TimeLimit.h"
#include <functional>

// Brings up the occurrence manager before the connection manager and reads the settings last; the
// destructor undoes these steps in reverse order. In between, nothing is served unless the test
// calls RunLoop on its own thread.
class ContextOnNetwork : public ContextTest {
protected:
    explicit ContextOnNetwork(const std::string& settings) : ContextTest(settings)
    {
        EXPECT_EQ(OccurrenceManagerService()->Init(), kNoErr);
        EXPECT_EQ(ConnectionManagerService()->Init(), kNoErr);
        EXPECT_EQ(ReadSettings(), kNoErr);
    }
    ~ContextOnNetwork() override
    {
        DisposeSettings();
        EXPECT_EQ(ConnectionManagerService()->Uninit(), kNoErr);
        EXPECT_EQ(OccurrenceManagerService()->Uninit(), kNoErr);
    }

    void RunLoop()
    {
        ProcessThreadOccurrences();
        m_main.RunPosted();
        MessageConnection::ServeCalls();
    }
    void RunLoopUntil(const std::function<bool()>& done)
    {
        // The condition is tested before each turn, so nothing runs if it already holds. The
        // function also returns when the wait is over without success, so a caller has to check
        // the result itself.
        for (LongWait wait; !done() && wait.GoesOn(); ThSleep(1))
            RunLoop();
    }
};
