// Programs that wait for a service locator which never answers.
#include "engine/support/RunningEngine.h"
#include "core/memory/AutoDeletor.h"
#include "net/JQSocket.h"
#include "net/ServiceLocator.h"
#include "support/TimeLimit.h"
#include "text/strings/StringUtils.h"

namespace {

// Runs a program against a socket that listens but is never accepted from, so that its question
// stays open. SetUp points gServiceLocatorPort at this socket, and StartSeeking returns once the
// program waits. From there one test stops the program, and the other lets TearDown end the engine
// around it.
class SilentLocator : public RunningEngine {
protected:
    enum Terminal : int32_t { kService, kError };

    void SetUp() override
    {
        SocketAddress own;
        // Port 0 lets the system pick a free port, which SocketGetAddress reads back below.
        ASSERT_EQ(SocketBind(m_locator.GetFd(), {0x7F000001, 0}), 0);
        ASSERT_EQ(SocketListen(m_locator.GetFd(), 5), 0);
        ASSERT_EQ(SocketGetAddress(m_locator.GetFd(), &own), 0);
        RunningEngine::SetUp();
        gServiceLocatorPort = own.port;  // the engine itself has asked before
    }
    void TearDown() override
    {
        RunningEngine::TearDown();
        gServiceLocatorPort = 3580;
    }
    Gexon* StartSeeking()
    {
        Gexon* const unit = Load("seeks.kq");
        const AutoDSHandle<LStrHandle> name(NewLStrFromStdString("pumps"));
        Set(unit, kService, name.Get());
        EXPECT_EQ(ContextRunKQ(unit, 0, 0, 0), kNoErr);
        // The clump must be off the queue and a cleanup registered, or the test would act before
        // the wait has begun.
        RunUntil([&] { return !unit->m_execution.dataBlock->Header()->clumps[0].queuedLevel && IsWaiting(unit); });
        return unit;
    }
    // It has asked, and its thread is free.
    static bool IsWaiting(const Gexon* unit) { return unit->m_execution.dataBlock->Header()->elementCleanups; }

    const TimeLimit m_limit;
    JQSocket m_locator{SocketOpen(false)};
};

}  // namespace

TEST_F(SilentLocator, DoesntKeepAProgramFromStopping)
{
    Gexon* const unit = StartSeeking();
    EXPECT_EQ(ContextResetKQ(unit->m_execution.dataBlock, 0), kNoErr);
    RunUntil([&] { return !IsActive(unit); });
    EXPECT_EQ(Get(unit, kError), kStoppedErr);
    RemoveUnit(unit);
}

// No stop is requested, so TearDown meets the program while it still waits.
TEST_F(SilentLocator, DoesntKeepTheEngineFromEnding) { (void)StartSeeking(); }
