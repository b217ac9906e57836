// A development host cleans up while clients on the network use the units. The engine is its own client.
#include "engine/support/ClientEngine.h"
#include "engine/support/DebuggingHost.h"
#include "engine/support/GuestContext.h"
#include "remotecall/TSServer.h"
#include "server/refs/KQRef.h"
#include "support/TimeLimit.h"
#include "units/testset/TestSet.h"
#include "units/testset/TestSetCleanup.h"

namespace {

class CleanUpWithClients : public ClientEngine {
protected:
    CleanUpWithClients()
        : ClientEngine("RT_FPProtocol.Port=0\nserver.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\nserver.kq.access=\"+*\"\n")
    {
    }

    const TimeLimit m_limit;
};

}  // namespace

TEST_F(CleanUpWithClients, EndsTheirCalls)
{
    Place("stalls.kq");
    TSAllowIncomingConnections();
    JQContext* guest = OpenGuestContext();
    Gexon* const caller = LoadElsewhere(PortForCallers(), "/c/stalls.kq", guest);
    ASSERT_EQ(ContextRunKQ(caller, 0, false, 0), kNoErr);
    const auto isCalled = [] {
        const Gexon* const unit = FindKQByName("stalls.kq");
        return unit && unit->m_execution.dataBlock->Header()->running;
    };
    RunUntil([&] { return isCalled() || !IsActive(caller); });
    ASSERT_TRUE(isCalled()) << Get(caller, kError) << " at stage " << Get(caller, kStage) << Lines();
    {
        DevelopmentHost host([](const std::function<bool()>& done) { RunUntil(done); });
        host.Tell(kOpCleanUpTestSet, "");
        (void)host.Await(kOpCleanedUpTestSet);
        EXPECT_EQ(GetMyComputerJQContext()->FirstKQ(), nullptr);
    }
    RunUntil([&] { return !IsActive(caller); });
    EXPECT_NE(Get(caller, kError), 0);
    RemoveUnit(caller);
    EXPECT_EQ(CloseJQContextObj(&guest), kNoErr);
}

// Each client has reserved the unit, and with it another one that the unit only refers to. Both are deleted after all have let go.
TEST_F(CleanUpWithClients, LetsAllUnitsGoBeforeItDeletesOne)
{
    for (const char* const file : {"leans.kq", "sum.kq", "tally.kq"})
        Place(file);
    const PathRef path("/c/leans.kq", PathRef::kStringUnix);
    for (int32_t client = 0; client < 2; client++) {
        uint32_t ref = 0;
        ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &ref), kNoErr) << Lines();
        ASSERT_EQ(KQRefSetRefReservation(ref, kKQRefReserved), kNoErr) << Lines();
    }
    EXPECT_EQ(CleanUpTestSet(0, 1, GetMyComputerJQContext(), false), kNoErr);
    EXPECT_EQ(GetMyComputerJQContext()->FirstKQ(), nullptr);
}
