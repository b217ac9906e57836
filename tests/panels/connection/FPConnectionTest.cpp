#include "PanelFixture.h"
#include "panels/connection/FPConnWriteQueElm.h"
#include "platform/Clock.h"
#include "core/memory/AllocTracker.h"
#include "server/AsyncRef.h"
#include "support/EngineThread.h"
#include "support/TimeLimit.h"
#include <algorithm>
#include <random>

namespace {

class PanelClients : public PanelTest {};

TEST_F(PanelClients, GetTheirPingsAnsweredAndVanishInAHeader)
{
    Client& client = Connect();
    client.Say(99999);  // an unknown command
    EXPECT_TRUE(client.IsClosed());

    Client& other = Connect();
    for (uint32_t ping = 0; ping < 3; ping++) {
        other.Say(kFPPing);
        const auto reply = other.Hear().header;
        EXPECT_EQ(reply.opCode, kFPPingReply);
        EXPECT_EQ(reply.answers, ping);
        EXPECT_EQ(reply.sequence, ping);
    }
    other.SendBytes("half of a header");
    RunLoop();
    m_clients.clear();
    RunLoopUntilAllHaveGone();
    EXPECT_EQ(AdoptedConn::s_live, 0);
}

struct StrangerCase {
    const char* name;
    int32_t opCode;
    uint32_t length;
};
class Strangers : public PanelTest, public testing::WithParamInterface<StrangerCase> {};

TEST_P(Strangers, AreDisconnected)
{
    Client& client = Connect();
    const FPHeader header{0, 0, FPOpCode(GetParam().opCode), 0, 0, {}, GetParam().length};
    client.SendBytes(std::string(reinterpret_cast<const char*>(&header), sizeof header));
    EXPECT_TRUE(client.IsClosed());
    RunLoopUntilAllHaveGone();
}

INSTANTIATE_TEST_SUITE_P(Messages, Strangers, testing::Values(
    StrangerCase{"WhoAskForAPanel", kFPClientKQRequest, 0}, StrangerCase{"WhoSendCode", kFPLoadProbe, 0},
    StrangerCase{"WhoTalkMuch", kFPPing, 4097}, StrangerCase{"WhoSayGoodbye", kFPClose, 0}),
    [](const auto& info) { return info.param.name; });

TEST_F(PanelClients, AreAcceptedIfTheySpeakAsThisEngineDoes)
{
    EXPECT_EQ(Connect().AskIn(16), 1344);
    EXPECT_TRUE(m_clients.back()->IsClosed());
    EXPECT_EQ(Connect().AskIn(17, 0x09008000), 1345);
    EXPECT_TRUE(m_clients.back()->IsClosed());
    ConnectAndAskIn();
    ASSERT_EQ(AllFPConnections().size(), 1u);
    EXPECT_EQ(AllFPConnections()[0]->ClientName(), "Anna");
}

class RefusedPanelClients : public PanelTest {
protected:
    RefusedPanelClients() : PanelTest("WebServer.TcpAccess=\"-*\"\n") {}
};

TEST_F(RefusedPanelClients, AreToldWhy)
{
    EXPECT_EQ(Connect().AskIn(), 1341);
    EXPECT_TRUE(m_clients.back()->IsClosed());
}

// Each side acknowledges every fifth message. A side that has sent ten without an acknowledgement waits.
TEST_F(PanelClients, AndTheEngineAcknowledge)
{
    Client& client = ConnectAndAskIn();
    const FPServerConnectionPtr connection = AllFPConnections()[0];
    for (uint32_t time = 1; time <= 20; time++) {
        FPMsgInfo message(kFPControlTime);
        message.args[0] = time;
        EXPECT_EQ(connection->SendPacket(std::move(message)), kNoErr);
    }
    for (uint32_t time = 1; time <= 11; time++)
        EXPECT_EQ(client.Hear().header.args[0], time);
    for (int32_t pings = 1; pings <= 5; pings++)
        client.Say(kFPPing);
    const FPHeader next = client.Hear().header;  // passes the messages that wait
    EXPECT_EQ(next.opCode, kFPAck);
    EXPECT_EQ(next.answers, 5u);
    client.Say(kFPAck, "", {}, 10);
    EXPECT_EQ(client.Hear().header.args[0], 12u);
}

TEST_F(PanelClients, MayOnlyDoWhatTheyHaveARightTo)
{
    Client& client = ConnectAndAskIn();
    for (const int32_t opCode : {kFPRun, kFPSetControlValues, kFPLoadProbe, kFPSetKQFlags, kFPCloseKQ}) {
        m_lines.Take();
        client.Say(opCode);
        RunLoopUntil([&] {
            return std::ranges::any_of(m_lines.Take(), [](const DebugLine& line) { return line.text.find("may not send") != std::string::npos; });
        });
    }
}

TEST_F(PanelClients, WhoTakeNothingAreDisconnected)
{
    Client& client = ConnectAndAskIn();
    const FPServerConnectionPtr connection = AllFPConnections()[0];
    for (int32_t i = 0; i < 600; i++)
        EXPECT_EQ(connection->SendPacket(FPMsgInfo(kFPControlTime)), kNoErr);
    EXPECT_LE(connection->Queue().Count(), 501);
    while (client.Hear().header.opCode != kFPDisconnect) {}
    EXPECT_TRUE(client.IsClosed());
}

class StillPanelClients : public PanelTest {
protected:
    StillPanelClients() : PanelTest("RemotePanel.CheckInactivity=False\n") {}
};

// The client only sends pings. Answers to them wait like other messages, and only acknowledgements are still sent to the client.
TEST_F(StillPanelClients, WhoAcknowledgeNothingAreDisconnectedThoughTheyPing)
{
    constexpr uint32_t kStepMs = 10'000;
    Client& client = ConnectAndAskIn();
    LongWait wait;
    while (!AllFPConnections().empty() && wait.GoesOn()) {
        AdvanceClock(kStepMs);
        for (int32_t pings = 0; pings < 5; pings++)
            (void)CodeOf([&] { client.Say(kFPPing); });
        RunLoop();
    }
    EXPECT_TRUE(AllFPConnections().empty());
}

TEST_F(StillPanelClients, MayStopBetweenMessagesButNotInside)
{
    constexpr uint32_t kPatienceMs = 600'000;
    Client& client = ConnectAndAskIn();
    AdvanceClock(2 * kPatienceMs);
    client.Say(kFPPing);
    EXPECT_EQ(client.Hear().header.opCode, kFPPingReply);
    const FPHeader header{0, 2, kFPPing, 0, 0, {}, 100};
    client.SendBytes(std::string(reinterpret_cast<const char*>(&header), sizeof header) + "part of its data");
    const uint32_t number = AllFPConnections()[0]->Number();
    for (LongWait wait; HeldFPConnection(number) && wait.GoesOn();) {
        AdvanceClock(kPatienceMs / 4);
        Connect();  // makes the engine wait for its sockets, which is when it looks at the clock
    }
    EXPECT_FALSE(HeldFPConnection(number));
}

TEST_F(PanelClients, HearGoodbyeWhenTheEngineEnds)
{
    Client& client = ConnectAndAskIn();
    CleanUpFPPConnections();
    EXPECT_EQ(client.Hear().header.opCode, kFPDisconnect);
    EXPECT_TRUE(client.IsClosed());
    RunLoopUntilAllHaveGone();
}

TEST_F(PanelClients, GoWithTheWebServer)
{
    ConnectAndAskIn();
    Connect();
    std::atomic<bool> isOver = false;
    const EngineThread server([&] {
        EXPECT_EQ(ReleaseAdoptedConns(), kNoErr);
        EXPECT_EQ(AdoptedConn::s_live, 0);
        isOver = true;
    });
    RunLoopUntil([&] { return isOver.load(); });
}

// The web server's module may be unloaded while a connection is being taken over. Its objects must not be used afterwards.
TEST_F(PanelClients, GoWithTheWebServerAlsoWhileTheyArrive)
{
    int32_t ends[2];
    ASSERT_EQ(WakeUpChannelOpen(ends), 0);
    EXPECT_EQ(FPPAdoptConnection(new AdoptedConn(ends[0])), kNoErr);
    EXPECT_EQ(ReleaseAdoptedConns(), kNoErr);
    EXPECT_EQ(AdoptedConn::s_live, 0);
    RunLoop();
    EXPECT_TRUE(AllFPConnections().empty());
    SocketClose(ends[1]);
}

TEST_F(PanelClients, WhoSendRubbishHarmNobodyElse)
{
    Client& bystander = ConnectAndAskIn();
    std::minstd_rand random(7);
    for (int32_t clients = 0; clients < 20; clients++) {
        Client& client = ConnectAndAskIn();
        std::string bytes;
        for (int32_t messages = 0; messages < 50; messages++) {
            FPHeader header{uint32_t(random() % 3), uint32_t(random()), FPOpCode(int32_t(random() % 130)), uint32_t(random() % 9), MgErr(random() % 2), {}, uint32_t(random() % 40)};
            for (uint32_t& word : header.args)
                word = uint32_t(random() % 5 ? random() % 4 : random());
            bytes += std::string(reinterpret_cast<const char*>(&header), sizeof header);
            for (uint32_t left = header.length; left > 0; left--)
                bytes += char(random());
        }
        (void)client.Send(bytes.data(), int32_t(bytes.size()));
        for (int32_t turns = 0; turns < 60; turns++)
            RunLoop();
        m_clients.pop_back();
    }
    RunLoopUntil([] { return AllFPConnections().size() == 1; });
    bystander.Say(kFPPing);
    EXPECT_EQ(bystander.Hear().header.opCode, kFPPingReply);
}

class SilentPanelClients : public PanelTest {
protected:
    SilentPanelClients() : PanelTest("RemotePanel.PingInterval=20\nRemotePanel.InactivityLimit=100\n") {}
};

TEST_F(SilentPanelClients, ArePingedThenDisconnected)
{
    Client& client = ConnectAndAskIn();
    EXPECT_EQ(client.Hear().header.opCode, kFPKeepAlive);
    while (client.Hear().header.opCode != kFPDisconnect) {}
    EXPECT_TRUE(client.IsClosed());
}

// As in a suspended container: the clock goes on, but the engine reads nothing.
TEST_F(PanelClients, StayThoughTheEngineWasPaused)
{
    Client& client = ConnectAndAskIn();
    for (LongWait wait; !client.HasNews() && wait.GoesOn(); RunLoop())
        AdvanceClock(600'000);
    EXPECT_EQ(client.Hear().header.opCode, kFPKeepAlive);
}

TEST_F(PanelClients, StayThoughTheEngineWasPausedBeforeItReadTheirAcknowledgement)
{
    Client& client = ConnectAndAskIn();
    const FPServerConnectionPtr connection = AllFPConnections()[0];
    const auto send = [&](uint32_t time) {
        FPMsgInfo message(kFPControlTime);
        message.args[0] = time;
        EXPECT_EQ(connection->SendPacket(std::move(message)), kNoErr);
    };
    for (uint32_t time = 1; time <= 20; time++)
        send(time);
    for (uint32_t time = 1; time <= 11; time++)
        EXPECT_EQ(client.Hear().header.args[0], time);
    client.Say(kFPAck, "", {}, 10);
    AdvanceClock(61'000);
    send(21);
    EXPECT_EQ(client.Hear().header.args[0], 12u);
}

TEST_F(PanelClients, WaitingMessagesReplaceEachOther)
{
    const auto add = [](ConnWriteQueue& queue, int32_t opCode, uint32_t unit, uint32_t element) {
        FPMsgInfo message(FPOpCode(opCode), unit);
        message.args[0] = element;
        bool added = false;
        queue.Enqueue(std::make_unique<FPConnWriteQueElm>(std::move(message)), {}, &added);
        return added;
    };
    ConnWriteQueue queue;
    EXPECT_TRUE(add(queue, kFPControlValue, 1, 0));
    EXPECT_TRUE(add(queue, kFPControlValue, 1, 1));
    EXPECT_FALSE(add(queue, kFPControlValue, 1, 0));
    EXPECT_TRUE(add(queue, kFPKQState, 1, 0));
    EXPECT_TRUE(add(queue, kFPControlValue, 2, 0));
    EXPECT_TRUE(add(queue, kFPKQState, 1, 0)) << "a state must be sent after the values that led to it, so it can't replace the earlier one";
    EXPECT_TRUE(add(queue, kFPChartReset, 1, 1));
    EXPECT_TRUE(add(queue, kFPControlValue, 1, 1)) << "a chart's points since its reset must be sent, too";
    std::string order;
    while (const auto element = queue.Dequeue())
        order += std::to_string(element->CurrentOpCode()) + " ";
    EXPECT_EQ(order, "20 20 22 30 20 ");
}

// An acknowledgement passes all waiting messages, and replaces older ones: a client that read an old one last could wait for ever.
TEST_F(PanelClients, HearOnlyTheLatestAcknowledgement)
{
    ConnWriteQueue queue;
    for (const uint32_t sequence : {0u, 5u, 10u}) {
        FPMsgInfo message(kFPAck);
        message.answers = sequence;
        queue.Enqueue(std::make_unique<FPConnWriteQueElm>(std::move(message)), {true, true});
    }
    EXPECT_EQ(static_cast<const FPConnWriteQueElm&>(*queue.Dequeue()).Message().answers, 10u);
    EXPECT_TRUE(queue.IsEmpty());
}

// Connects clients that read nothing, so that the engine's messages for them pile up.
struct SilentReaders : PanelTest {
    static constexpr uint32_t kMuch = 4 << 20;
    FPServerConnection& ConnectAndReadNothing()
    {
        Client& client = ConnectAndAskIn();
        FPServerConnection& connection = *AllFPConnections()[0];
        SetBuffer(client.Socket(), SocketOption::kReceiveBuffer);
        SetBuffer(connection.Socket(), SocketOption::kSendBuffer);
        Send(connection, kMuch);
        return connection;
    }
    static void Send(FPServerConnection& connection, uint32_t size)
    {
        FPMsgInfo message(kFPTagReply);
        EXPECT_EQ(DSCopyBlockToHandle(message.data.Slot(), std::string(size, 'x').data(), size), kNoErr);
        EXPECT_EQ(connection.SendPacket(std::move(message)), kNoErr);
    }
    // Advances the clock, and waits until the engine's timers that were started earlier have fired.
    void PassTime(int32_t ms)
    {
        bool isOver = false;
        OccurWait wait{};
        ASSERT_EQ(OccurWaitCreate(&wait, [](void* over) { *static_cast<bool*>(over) = true; }, &isOver), kNoErr);
        EXPECT_EQ(OccurWaitStart(&wait, ms), kNoErr);
        AdvanceClock(uint32_t(ms));
        RunLoopUntil([&] { return isOver; });
        OccurWaitDispose(&wait);
    }
};

// As with a large picture on a slow line. The client can't answer pings that wait behind the message.
TEST_F(SilentReaders, StayWhileTheyReadALongMessage)
{
    constexpr int32_t kPingMs = 20'000, kPings = 10;
    Client& client = ConnectAndAskIn();
    const uint32_t number = AllFPConnections()[0]->Number();
    SetBuffer(client.Socket(), SocketOption::kReceiveBuffer, 64 << 10);
    Send(*AllFPConnections()[0], kMuch);
    std::string part(128 << 10, 0);
    for (int32_t pings = 0; pings < kPings && HeldFPConnection(number); pings++) {
        EXPECT_EQ(client.Receive(part.data(), int32_t(part.size())), kNoErr);
        PassTime(kPingMs);
    }
    EXPECT_TRUE(HeldFPConnection(number));
}

// As when a notebook goes to sleep while a large picture is on its way.
TEST_F(SilentReaders, EndInTimeThoughALongMessageWaitsForThem)
{
    constexpr int32_t kPingMs = 20'000, kPings = 12;
    gFP.stallLimit = 10'000;
    (void)ConnectAndReadNothing();
    for (int32_t pings = 0; pings < kPings && !AllFPConnections().empty(); pings++)
        PassTime(kPingMs);
    EXPECT_TRUE(AllFPConnections().empty());
}

// As on a line of 32 kbit/s, where the system takes the next part of a message after some 20 seconds. The program waits for an answer.
TEST_F(SilentReaders, AreTakenForAsleepOnlyAfterHalfAMinute)
{
    struct Question final : FPAsyncRef {
        using FPAsyncRef::FPAsyncRef;
        void Finish() override {}
    };
    FPServerConnection& connection = ConnectAndReadNothing();
    uint32_t number = 0;
    ASSERT_EQ(connection.questions.Add(std::make_unique<Question>(nullptr), &number), kNoErr);
    connection.AwaitAnswer();
    for (const bool isAsleep : {false, true}) {
        for (int32_t checks = 0; checks < 8; checks++)
            PassTime(2500);
        EXPECT_EQ(connection.IsAsleep(), isAsleep);
    }
}

// Values that the system has already taken can't be replaced by later ones.
TEST_F(SilentReaders, LeaveMostMessagesWithTheEngine)
{
    constexpr int32_t kMessages = 8;
    Client& client = ConnectAndAskIn();
    FPServerConnection& connection = *AllFPConnections()[0];
    SetBuffer(client.Socket(), SocketOption::kReceiveBuffer);
    for (int32_t i = 0; i < kMessages; i++)
        Send(connection, 64 << 10);
    for (int32_t turns = 0; turns < 20; turns++)
        RunLoop();
    EXPECT_GT(connection.Queue().Count(), kMessages / 2);
}

TEST_F(SilentReaders, LoseTheirPlaceThoughTooMuchWaitsForThem)
{
    FPServerConnection& connection = ConnectAndReadNothing();
    for (int32_t i = 0; i < 600; i++)
        EXPECT_EQ(connection.SendPacket(FPMsgInfo(kFPControlTime)), kNoErr);
    for (const uint32_t laterMs : {61'000, 2'000}) {
        AdvanceClock(laterMs);
        (void)connection.SendPacket(FPMsgInfo(kFPControlTime));
    }
    RunLoopUntilAllHaveGone();
}

TEST_F(SilentReaders, StayWhenSomebodySetsTheClock)
{
    const FPServerConnection& connection = ConnectAndReadNothing();
    SetTimeOfDay(7200);
    (void)AllFPConnections()[0]->SendPacket(FPMsgInfo(kFPControlTime));
    for (int32_t turns = 0; turns < 20; turns++)
        RunLoop();
    SetTimeOfDay(-7200);
    ASSERT_EQ(AllFPConnections().size(), 1u);
    EXPECT_TRUE(connection.Socket());
}

TEST_F(PanelClients, WhoOnlyWatchGetNoMemory)
{
    constexpr uint32_t kMuch = 8 << 20;
    Client& client = ConnectAndAskIn();
    const FPHeader header{0, 1, kFPSetControlValues, 0, 0, {0, kMuch}, kMuch};
    const std::string message = std::string(reinterpret_cast<const char*>(&header), sizeof header) + std::string(kMuch, 'x');
    static size_t largest;
    largest = 0;
    gAllocRefuseProc = [](size_t size) { return largest = std::max(largest, size), false; };
    client.SendBytes(message);
    client.Say(kFPPing);
    EXPECT_EQ(client.HearOfUnits().header.opCode, kFPPingReply) << "the client was disconnected";
    gAllocRefuseProc = nullptr;
    EXPECT_LT(largest, 1u << 20);
}

TEST_F(PanelClients, MustAskInInTime)
{
    Client& client = Connect();
    const FPServerConnectionPtr connection = AllFPConnections()[0];
    EXPECT_TRUE(IsWatched(connection->Socket()));
    for (int32_t pings = 0; pings < 2; pings++) {
        EXPECT_TRUE(connection->Socket());
        AdvanceClock(40'000);
        client.Say(kFPPing);
        RunLoopUntil([&] { return !connection->Socket() || connection->Header().sequence == uint32_t(pings); });
    }
    RunLoopUntilAllHaveGone();
}

TEST_F(PanelClients, HearGoodbyeHoweverTheServerStops)
{
    for (const auto stop : {+[] { StopFrontPanels(); }, +[] { EXPECT_EQ(ReleaseAdoptedConns(), kNoErr); }}) {
        Client& client = ConnectAndAskIn();
        stop();
        EXPECT_TRUE(AllFPConnections().empty());
        EXPECT_EQ(client.Hear().header.opCode, kFPDisconnect);
        EXPECT_TRUE(client.IsClosed());
    }
}

class UnpingedPanelClients : public PanelTest {
protected:
    UnpingedPanelClients() : PanelTest("RemotePanel.PingInterval=0\n") {}
};

TEST_F(UnpingedPanelClients, MayBeSilentForEver)
{
    Client& client = ConnectAndAskIn();
    AdvanceClock(600'000);
    client.Say(kFPPing);
    EXPECT_EQ(client.Hear().header.opCode, kFPPingReply);
}

}  // namespace
