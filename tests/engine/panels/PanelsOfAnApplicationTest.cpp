// The engine runs as people start it, in a process of its own, with an application whose panel clients show. The engine in the test's
// process is the machine of these clients.
#include "engine/support/OtherEngine.h"
#include "engine/support/PanelClients.h"
#include "engine/support/PanelHost.h"
#include "net/Locator.h"
#include <fstream>

// Starts an engine in another process, lets its boot application show a panel, and talks to it
// over three ports: as a panel host, as panel clients and as a debugger. A test calls Start first,
// because the ports are known only from the engine it creates. After that Connect adds a client,
// and Show gives the reference that AskForControl, Stop and Run send with their messages. Clients
// stay connected as long as m_clients owns them, so erasing one there makes it vanish.
class PanelsOfAnApplication : public RunningEngine {
protected:
    PanelsOfAnApplication() : RunningEngine("RT_FPProtocol.Port=0\n") {}

    static constexpr const char* kName = "patrols.kq";
    static constexpr uint32_t kHostsCallee = 6;

    // The end of the application's file says that it may be debugged.
    static void Install()
    {
        InstallWebServer();
        // Set in the test's own environment, which a process started later inherits.
        setenv("LOCATOR_PORT", std::to_string(gServiceLocatorPort).c_str(), 1);
        std::filesystem::create_directories(std::string(RootFolder()) + "/c/fq-rt/startup");
        std::filesystem::copy_file(TEST_MODULES "/locator.out", std::string(RootFolder()) + "/c/fq-rt/startup/locator.out");
        // Appends, so the unit's own content stays in front. The length 16 has to be given, since
        // a string made from the bare literal would end at the first zero byte, after "APPB".
        std::ofstream(std::string(RootFolder()) + "/c/" + kName, std::ios::app | std::ios::binary) << std::string("APPB\0\0\0\4\0\0\0\x8\0\0\0\0", 16);
    }
    // Given to clients and hosts as their way to wait. This process's engine has to go on running
    // meanwhile, as it is the machine they connect from.
    static void Until(const std::function<bool()>& done) { RunUntil(done); }
    void Start()
    {
        m_engine = std::make_unique<OtherEngine>(
            std::initializer_list<const char*>{kName, "doubles.kq"},
            "RTTarget.LaunchAppAtBoot=True\nRTTarget.ApplicationPath=/c/patrols.kq\nRT_FPProtocol.Port=0\nWebServer.Enabled=True\n",
            OtherEngine::Texts{"Internet on port = ", "Panel clients come by port ", "/RemoteDebug/patrols.kq\" listens on port "}, Install);
    }

    PanelClient& Connect()
    {
        // The vector holds pointers, so the returned reference stays valid when more clients are
        // added, until this client itself is erased.
        PanelClient& client = *m_clients.emplace_back(std::make_unique<PanelClient>(m_engine->Port(kPanels), Until));
        EXPECT_EQ(client.AskIn(), kNoErr);
        return client;
    }
    // While a debugger is connected, no host can connect.
    void DebugIt()
    {
        PanelClient debugger(m_engine->Port(kDebuggers), Until);
        // The first byte is the length of the name that follows, here 4.
        debugger.Say(kFPConnectRequest, "\4Otto", {0x10008000, 0, 17});
        EXPECT_EQ(debugger.Hear().header.args[3], 0x504F5745u) << "POWE";
        debugger.Say(kFPDbgKQsRequest);
        PanelClient::Message unit = HearUntil(debugger, kFPKQDownload);
        // Other units may be announced first, so this reads on until the name at byte 273 of the
        // download begins with that of the application. A download of fewer than 273 bytes would
        // make substr throw.
        while (unit.data.substr(273, std::strlen(kName)) != kName)
            unit = HearUntil(debugger, kFPKQDownload);
        debugger.Say(kFPClose);
        // Drops what still arrives until receiving fails, which means that the connection has
        // ended. Returning earlier could let a host try to connect while the debugger still counts
        // as connected.
        for (uint8_t rest; !debugger.Receive(&rest, 1);) {}
    }
    static uint32_t Show(PanelClient& client)
    {
        // The name goes out with its length in front, a byte of 10 for "patrols.kq".
        client.Say(kFPClientKQRequest, char(std::strlen(kName)) + std::string(kName));
        const PanelClient::Message panel = client.HearOfUnits();
        const uint32_t ref = panel.header.serverRef;
        EXPECT_EQ(panel.header.opCode, kFPKQDownload) << panel.header.error;
        client.SayOf(ref, kFPClientDownloadKQAck);
        return ref;
    }
    // Returns the first argument of the answer: 2 if the client has control now, 1 if it has to
    // wait for another client to give it up. In the latter case a second grant with 2 follows
    // later.
    static uint32_t AskForControl(PanelClient& client, uint32_t ref)
    {
        client.SayOf(ref, kFPRequestControl);
        return HearUntil(client, kFPControlGranted).header.args[0];
    }
    static void Stop(PanelClient& client, uint32_t ref)
    {
        client.SayOf(ref, kFPAbort);
        // States sent before the abort took effect may still be on their way, so this reads until
        // one comes without the active bit.
        while (HearUntil(client, kFPKQState).header.args[1] & kKQActive) {}
    }
    // The called unit's panel opens first, and closes after the call.
    static void Run(PanelClient& client, uint32_t ref, PanelHost& host)
    {
        client.SayOf(ref, kFPRun);
        const FPHeader called = HearUntil(client, kFPOpenSubKQ).header;
        // The called unit has a reference of its own, and the acknowledgement has to return the
        // value that came with the opening message.
        client.SayOf(called.serverRef, kFPClientDownloadKQAckWithRef, "", {called.args[0]});
        EXPECT_EQ(HearUntil(client, kFPKQClosed).header.serverRef, called.serverRef);
        EXPECT_EQ(host.Await(kOpExecCloseFP).header.args[3], 0u) << "the host was asked to answer although no program waits for it";
    }
    // Lets the call go on, which waits until the host has opened or closed the panel.
    static void LetGoOn(PanelHost& host, int32_t request)
    {
        const TestHost::Message asked = host.Await(request);
        EXPECT_EQ(asked.header.args[1], kHostsCallee);
        // The answer goes to the channel that the request names and carries back the request's
        // third argument, which tells the engine what may go on.
        host.SendCommand(kOpEnQRunQ, "", asked.header.targetChannel, {0, 0, 0, 0, 0, asked.header.args[2]});
        EXPECT_EQ(host.Await(kOpEnQRunQAck).header.error, kNoErr);
    }
    // Waits until the program counts by this step, and the chart shows that.
    static void AwaitSteps(PanelClient& client, uint32_t step)
    {
        constexpr uint32_t kCount = 1;
        // The last point is kept from one message to the next, since a message may bring a single
        // new point.
        for (uint32_t last = 0, isSeen = 0; !isSeen;) {
            const PanelClient::Message message = HearUntil(client, kFPControlValue);
            if (message.header.args[0] != kCount)
                continue;
            const Words words = WordsOf(message.data);
            // The exchange stores this point and yields the one before. With a step of 3, the
            // points 4 and 7 match at the 7, as 4 + 3 is 7.
            for (const uint32_t point : Shown(words, message.header.args[2]).points)
                isSeen |= point == std::exchange(last, point) + step;
        }
    }

    // In the order of the texts that Start passes to OtherEngine, by which the ports are found.
    // Both lists have to change together.
    enum Ports : size_t { kHosts, kPanels, kDebuggers };
    const Locator m_locator;  // without a service locator the application can't be debugged
    std::unique_ptr<OtherEngine> m_engine;
    // Declared after m_engine and therefore destroyed before it, so the clients are gone when the
    // engine's process is ended.
    std::vector<std::unique_ptr<PanelClient>> m_clients;
};

TEST_F(PanelsOfAnApplication, AreForClientsHostsAndDebuggers)
{
    Start();
    PanelHost host(m_engine->Port(kHosts), kName, Until);
    host.Attach("doubles.kq", kHostsCallee);
    host.OpenPanel();
    EXPECT_NE(host.AwaitValue(1).points.size(), 0u);

    PanelClient& first = Connect();
    PanelClient& second = Connect();
    const uint32_t shownFirst = Show(first), shownSecond = Show(second);
    EXPECT_EQ(AskForControl(first, shownFirst), 2u);
    Stop(first, shownFirst);
    // Control 0 gets a value of 4 bytes, the step 3 that both clients must then see in the chart,
    // although only the first one has control.
    first.SayOf(shownFirst, kFPSetControlValues, Word(3), {0, 4, 0});
    Run(first, shownFirst, host);
    AwaitSteps(first, 3);
    AwaitSteps(second, 3);
    (void)host.AwaitPacket(1);

    EXPECT_EQ(AskForControl(second, shownSecond), 1u) << "control must be granted later, not at once";
    // The first client vanishes with an unfinished message in the engine's input. Control must
    // pass to the waiting client nevertheless.
    first.SendBytes("half of a header");
    m_clients.erase(m_clients.begin());
    EXPECT_EQ(HearUntil(second, kFPControlGranted).header.args[0], 2u);
    AwaitSteps(second, 3);
    Stop(second, shownSecond);
    Run(second, shownSecond, host);
    AwaitSteps(second, 3);

    DebugIt();

    // Without clients the called unit's panel opens at the host, and the call waits for the host.
    Stop(second, shownSecond);
    second.SayOf(shownSecond, kFPCloseKQ);
    // The reply shows that the engine has dealt with the closing, so no client has the panel any
    // more when the host runs the program.
    second.Say(kFPPing);
    (void)HearUntil(second, kFPPingReply);
    host.Run();
    LetGoOn(host, kOpExecOpenFP);
    LetGoOn(host, kOpExecCloseFP);
    (void)host.AwaitPacket(1);

    EXPECT_EQ(m_engine->End(SIGTERM), 0);
}

// A host can't close the engine's own program.
TEST_F(PanelsOfAnApplication, StayWithAProgramThatAHostCantClose)
{
    // The number by which the host refers to the unit, chosen here and passed again with the
    // request to close it.
    constexpr uint32_t kHostsUnit = 5;
    Start();
    PanelHost host(m_engine->Port(kHosts), kName, Until);
    host.Attach(kName, kHostsUnit);
    PanelClient& client = Connect();
    (void)Show(client);
    host.SendCommand(kOpCloseApp, "", 0, {}, kHostsUnit);
    EXPECT_EQ(host.Await(kOpCloseAppAck).header.error, kWrongStateErr);
    client.Say(kFPPing);
    // The ping limits the wait: a message that the unit was closed would arrive before the reply,
    // so hearing the reply without one is enough.
    for (int32_t heard = 0; heard != kFPPingReply;) {
        heard = client.HearOfUnits().header.opCode;
        EXPECT_NE(heard, kFPKQClosed) << "the unit was closed, but must remain open";
    }
    // Nobody has changed the step here, so the program still counts by 1, which also shows that it
    // goes on running.
    AwaitSteps(client, 1);
    EXPECT_EQ(m_engine->End(SIGTERM), 0);
}
