// A development host cleans up while clients on the network use the units. The engine is its own client.
#include "engine/support/ClientEngine.h"
#include "engine/support/DebuggingHost.h"
#include "engine/support/GuestContext.h"
#include "engine/support/Peers.h"
#include "engine/support/ScriptedEngine.h"
#include "engine/support/WebServerFiles.h"
#include "exec/calls/ResetList.h"
#include "host/TalkingHost.h"
#include "platform/Clock.h"
#include "remotecall/TSServer.h"
#include "server/NetworkServers.h"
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

// Here the clients and viewers are on threads of their own.
class CleanUpWithPeers : public ScriptedEngine {
protected:
    CleanUpWithPeers() : ScriptedEngine("RT_FPProtocol.Port=0\nWebServer.Enabled=True\nserver.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\n") {}

    void SetUp() override
    {
        InstallWebServer();
        ScriptedEngine::SetUp();
        RunUntil([] { return Component<IWebServerModule>::Get().IsOn(); });
        for (const char* const file : {"deaf.kq", "deafclones.kq", "sum.kq"})
            Place(file);
        TSAllowIncomingConnections();
    }
    static void Start(Gexon* deaf)
    {
        ASSERT_EQ(ContextRunKQ(deaf, 0, false, 0), kNoErr);
        RunUntil([=] { return Get(deaf, 0) > 0; });
    }
    static void LetEnd(const Gexon* deaf) { __atomic_store_n(&deaf->m_execution.dataBlock->Header()->clumps[0].codeWord, 1, __ATOMIC_RELAXED); }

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

// Otherwise the host would get no answer as long as a client or viewer opens units again and again.
TEST_F(CleanUpWithPeers, LetsNobodyOpenUnits)
{
    Gexon* const deaf = Load("deaf.kq");
    Start(deaf);
    Play([&] {
        RawCaller client(PortForCallers());
        RawViewer viewer(PortForViewers());
        TalkingHost host(PortForHosts());
        host.Tell(kOpCleanUpTestSet, "");
        while (!IsResetInProgress())
            ThSleep(1);
        AdvanceClock(1'000);  // from then on the main thread serves others within its wait
        EXPECT_FALSE(client.Open("/c/sum.kq"));
        viewer.Say(0, kFPClientKQRequest, "\6sum.kq");
        EXPECT_NE(viewer.HearUntil(kFPKQRefused).error, kNoErr);
        LetEnd(deaf);
        EXPECT_EQ(host.HearUntil(kOpCleanedUpTestSet).error, kNoErr);
        EXPECT_TRUE(client.Open("/c/sum.kq"));
    });
}
