#include "remotecall/ServerConnection.h"
#include "../net/KnownNames.h"
#include "../net/Locator.h"
#include "ServerFixture.h"
#include "net/AccessQuestions.h"
#include "net/Errands.h"
#include "objects/JQObjClasses.h"
#include "platform/Clock.h"
#include "remotecall/client/ClientConnection.h"
#include "server/ThisApp.h"
#include "support/EngineThread.h"
#include "support/FailingMemory.h"
#include "support/TimeLimit.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/refnums/TDContainerRefnum.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include <optional>

namespace {

class ServerConnections : public RemoteServerTest {
protected:
    static std::string Longs(std::initializer_list<uint32_t> values) { return Client::Longs(values); }
    void Name(const char* name)
    {
        Component<IServer>::Provide(GetServerNames());
        m_context->SetServiceName(NewLStrFromStdString(name));
        Component<IServer>::Provide(nullptr);
    }
};

struct GreetingCase {
    uint32_t minimum;
    std::vector<uint32_t> body;
    MgErr err;
    uint32_t answered, peerVersion;
};

TEST_F(ServerConnections, AgreeOnAVersionFirst)
{
    const GreetingCase cases[] = {
        {6, {0x10018002, 0}, kNoErr, 0x10018002, 0x10018002},
        {7, {}, kNoErr, 7, 0x08008000},
        {6, {8}, kNoErr, 8, 0x08008000},
        {4, {}, 1037, 0x10018002, 0},
        {12, {}, 1037, 0x10018002, 0},
        {0x20000000, {}, 1037, 0x10018002, 0},
    };
    for (const GreetingCase& c : cases) {
        Client& client = Connect();
        std::string body;
        for (const uint32_t word : c.body)
            body += Longs({word});
        client.Send(kTSClientSaysHeaveno, c.minimum, body);
        const TSReply reply = client.Receive();
        EXPECT_EQ(reply.header.msg, kTSServerSaysHeaveno);
        EXPECT_EQ(reply.header.err, c.err) << c.minimum;
        EXPECT_EQ(reply.header.uniqueID, c.answered) << c.minimum;
        EXPECT_EQ(reply.body, "");
        if (c.err)
            EXPECT_TRUE(client.IsClosed());
        else
            EXPECT_EQ(Served()->PeerVersion(), c.peerVersion);
        m_clients.clear();
        RunLoopUntil([] { return TSConnectionCount() == 0; });
    }
}

TEST_F(ServerConnections, AnswerPings)
{
    Client& client = ConnectAndGreet();
    client.Send(kTSPingSend, 0x1234);
    const TSReply reply = client.Receive();
    EXPECT_EQ(reply.header.msg, kTSPingReturn);
    EXPECT_EQ(reply.header.uniqueID, 0x1234u);
}

// Two engines that call each other may use equal numbers for different objects. On each connection a refnum belongs to the engine that
// is called.
TEST_F(ServerConnections, ExchangeOnlyRefnumsOfTheEngineThatIsCalled)
{
    constexpr uint32_t kRefnum = 0x00300000;
    const TDR queue = TDRQueueRefnum(GetiL(), nullptr), unit = GetClassTD(kClassUnit);
    ConnectAndGreet();
    const auto served = Served();
    const auto calling = NewConnection<ClientConnection>("", served->Peer(), -1, nullptr);  // to an engine on the client's machine
    for (const TDR& type : {queue, unit}) {
        EXPECT_EQ(served->Received(type, kRefnum), 0u) << "the client can use a refnum that it was never given";
        EXPECT_EQ(served->Sent(type, kRefnum), kRefnum);
        EXPECT_EQ(served->Received(type, kRefnum), kRefnum);
        EXPECT_EQ(calling->Sent(type, kRefnum), 0u) << "the other engine would take this engine's refnum for its own";
    }
    const uint32_t theirs = calling->Received(queue, kRefnum);
    EXPECT_NE(theirs, kRefnum) << "this engine takes the other one's refnum for its own";
    EXPECT_EQ(calling->Sent(queue, theirs), kRefnum);
    calling->Forget();
}

// A client on its own thread. The test's thread is the main loop, which is busy meanwhile.
class ClientOfABusyEngine {
public:
    explicit ClientOfABusyEngine(uint16_t port) : m_socket(SocketOpen(false)) { EXPECT_EQ(m_socket.Connect({0x7F000001, port}), 0); }
    void Send(const std::string& bytes) { EXPECT_EQ(m_socket.Send(bytes.data(), int32_t(bytes.size())), int32_t(bytes.size())); }
    TSMessageHeader Hear(uint32_t bodySize = 0)
    {
        TSMessageHeader header{};
        const std::string bytes = Take(sizeof header);
        std::memcpy(&header, bytes.data(), bytes.size());
        EXPECT_EQ(header.length, bodySize);
        return header;
    }
    std::string Take(int32_t wanted)
    {
        std::string bytes(size_t(wanted), '\0');
        int32_t size = 0;
        for (int32_t more = 0; size < wanted && (more = m_socket.Recv(bytes.data() + size, wanted - size)) > 0;)
            size += more;
        bytes.resize(size_t(size));
        return bytes;
    }

private:
    JQSocket m_socket;
};

TEST_F(ServerConnections, AnswerPingsWhileTheMainThreadDoesSomethingLong)
{
    const TimeLimit limit;
    constexpr uint32_t kUnknownRef = 0x7FFFFFF0;
    std::atomic<int> stage = 0;
    const auto reach = [&](int next) { stage = next, stage.notify_all(); };
    EngineThread thread([&] {
        ClientOfABusyEngine client(PortForCallers());
        client.Send(Client::Message(kTSClientSaysHeaveno, 6, Longs({gJQEditorVersion, 0})));
        EXPECT_EQ(client.Hear().msg, kTSServerSaysHeaveno);
        reach(1);
        stage.wait(1);
        const std::string call = Client::Message(kTSKQDoMethodSend, 5, std::string(5000, '\0'));
        client.Send(call + Client::Message(kTSPingSend, 6) + Client::Message(kTSReleaseRef, kUnknownRef).substr(0, 7));
        EXPECT_EQ(client.Hear().uniqueID, 6u);
        client.Send(Client::Message(kTSReleaseRef, kUnknownRef).substr(7) + Client::Message(kTSPingSend, 7));
        EXPECT_EQ(client.Hear().uniqueID, 7u);
        reach(3);
        EXPECT_EQ(client.Hear().uniqueID, 5u);  // the answer is late, but complete
        client.Send(Client::Message(kTSPingSend, 8));
        EXPECT_EQ(client.Hear().uniqueID, 8u);
        reach(4);
    });
    RunLoopUntil([&] { return stage >= 1; });
    reach(2);  // from now on, the main loop is busy
    stage.wait(2);
    RunLoopUntil([&] { return stage >= 4; });
    EXPECT_TRUE(Reported("couldn't find kqRef"));
}

// An answer to a ping must not be sent in the middle of another answer.
TEST_F(ServerConnections, AnswerPingsBehindALongAnswerThatTheMainThreadHasBegun)
{
    const TimeLimit limit;
    constexpr uint32_t kLong = 16 << 20;  // more than the sockets take
    std::string body(kLong, '\0');
    for (uint32_t i = 0; i < kLong; i += 1000)
        body[i] = char(i / 1000);
    std::atomic<int> stage = 0;
    const auto reach = [&](int next) { stage = next, stage.notify_all(); };
    EngineThread thread([&] {
        ClientOfABusyEngine client(PortForCallers());
        client.Send(Client::Message(kTSClientSaysHeaveno, 6, Longs({gJQEditorVersion, 0})));
        EXPECT_EQ(client.Hear().msg, kTSServerSaysHeaveno);
        reach(1);
        EXPECT_EQ(client.Hear(kLong).uniqueID, 5u);
        reach(2);
        client.Send(Client::Message(kTSPingSend, 6));
        EXPECT_EQ(client.Take(kLong), body);
        EXPECT_EQ(client.Hear().uniqueID, 6u);
        reach(3);
        client.Send(Client::Message(kTSPingSend, 7));
        while (client.Hear().uniqueID == 6) {
        }
        reach(4);
    });
    RunLoopUntil([&] { return stage >= 1; });
    TCPServerPacket answer;
    ASSERT_EQ(answer.Build([&] {
        WriteMessageHeader(answer, kNoErr, kTSKQDoMethodReturn, 5);
        answer.PutBytes(body);
    }), kNoErr);
    EXPECT_EQ(Served()->SendPacket(answer), kNoErr);
    RunLoopUntil([&] { return stage >= 2; });
    stage.wait(2);  // the main loop is busy meanwhile
    RunLoopUntil([&] { return stage >= 4; });
}

TEST_F(ServerConnections, EndAtWhatIsNoMessageForThem)
{
    for (const uint32_t msg : {61u, 0xFFFFFFFFu, uint32_t(kTSServerBye), uint32_t(kTSPingReturn)}) {
        Client& client = ConnectAndGreet();
        client.Send(msg, 0, "abc");
        EXPECT_TRUE(client.IsClosed()) << msg;
    }
}

// The second one sends its numbers in the wrong byte order.
TEST_F(ServerConnections, EndAndAreLoggedIfTheClientDoesntGreetProperly)
{
    for (const std::string& first : {Client::Message(kTSPingSend, 1), Longs({0, kTSClientSaysHeaveno, 0x06000000, 0x08000000, 0x02800110, 0}), std::string("GET / HTTP/1.1\r\n\r\n")}) {
        Client& client = Connect();
        client.SendBytes(first);
        EXPECT_TRUE(client.IsClosed());
        EXPECT_TRUE(Reported("doesn't begin with a greeting")) << testing::PrintToString(first);
    }
}

// Makes pings with contents, which are answered in order. Empty ones may be answered earlier, while the main thread is busy.
static std::string PingsInOrder(uint32_t count)
{
    std::string pings;
    for (uint32_t i = 0; i < count; i++)
        pings += TestClient::Message(kTSPingSend, i, ".");
    return pings;
}

TEST_F(ServerConnections, KeepTheOrderOfManyMessagesAtOnce)
{
    constexpr uint32_t kMany = 5000;
    Client& client = ConnectAndGreet();
    client.SendBytes(PingsInOrder(kMany));
    for (uint32_t i = 0; i < kMany; i++)
        ASSERT_EQ(client.Receive().header.uniqueID, i);
}

struct SilentReaders : ServerConnections {
    static constexpr uint32_t kMany = 6000;

    // Connects a client that sends pings and reads nothing, until the server stops reading because of the waiting answers.
    Client& ConnectAndReadNothing()
    {
        Client& client = ConnectAndGreet();
        SetBuffer(client.Socket(), SocketOption::kReceiveBuffer);
        SetBuffer(Served()->Socket(), SocketOption::kSendBuffer);
        m_pings = PingsInOrder(kMany);
        auto size = int32_t(m_pings.size());
        (void)NCWriteTimed(client.Socket(), m_pings.data(), &size, -1, [](NCEvt*, uint32_t) {}, 0);  // goes on in the background
        RunLoopUntil([&] { return Served()->Queue().Count() > 256; });
        return client;
    }

    std::string m_pings;
};

TEST_F(SilentReaders, AreNotListenedTo)
{
    Client& client = ConnectAndReadNothing();
    for (int32_t turns = 0; turns < 100; turns++)
        RunLoop();
    EXPECT_LT(Served()->Queue().Count(), 300);
    for (uint32_t i = 0; i < kMany; i++)
        ASSERT_EQ(client.Receive().header.uniqueID, i);
}

TEST_F(SilentReaders, AreNamedInTheLog)
{
    ConnectAndReadNothing();
    const std::string client = "127.0.0.1:" + std::to_string(Served()->Peer().port);
    std::string line;
    m_lines.Take();
    AdvanceClock(6000);
    RunLoopUntil([&] {
        for (const DebugLine& each : m_lines.Take())
            line = each.text.find("until that client reads its answers") != std::string::npos ? each.text : line;
        return !line.empty();
    });
    EXPECT_NE(line.find(client), std::string::npos) << line;
}

TEST_F(SilentReaders, AreForgottenWhenTheyLeave)
{
    ConnectAndReadNothing();
    m_clients.clear();
    RunLoopUntil([] { return TSConnectionCount() == 0; });
}

TEST_F(ServerConnections, GiveFailedRequestsTheirReply)
{
    Client& client = ConnectAndGreet();
    client.Send(kTSAppAttrVectorSend, 5, "\4oops", 42);
    TSReply reply = client.Receive();
    EXPECT_EQ(reply.header.msg, kTSAppAttrVectorReturn);
    EXPECT_EQ(reply.header.uniqueID, 5u);
    EXPECT_EQ(reply.header.err, 42);
    EXPECT_EQ(reply.body, "\4oops");

    client.Send(kTSAppAttrVectorSend, 6, "\377short", 42);
    EXPECT_EQ(client.Receive().body, "\5short") << "the text must be cut to the bytes that were received";

    for (const TSMessage message : {kTSCreateNewKQSend, kTSCreateNewKQObjSend, kTSTypeCastProjRefSend}) {
        client.Send(message, 8, "abc");
        reply = client.Receive();
        EXPECT_EQ(reply.header.err, kNotSupportedErr);
        EXPECT_EQ(reply.header.msg, uint32_t(gMsgProp[message].reply));
    }
    client.Send(kTSReleaseRef, 7, "", 42);  // this command gets no answer
    client.Send(kTSPingSend, 9);
    EXPECT_EQ(client.Receive().header.uniqueID, 9u);
}

// Whichever allocation fails while the engine accepts or serves a client, the client gets an answer or is disconnected.
TEST_F(ServerConnections, LeaveNobodyWaitingWithoutMemory)
{
    const TimeLimit limit;
    const std::string greeting = Client::Message(kTSClientSaysHeaveno, 6, Longs({gJQEditorVersion, 0}));
    struct {
        const char* name;
        std::string before, request;
    } const cases[] = {
        {"connects", "", greeting},
        {"sends a request before its greeting", "", Client::Message(kTSPingSend, 5)},
        {"sends its user's name", greeting, Client::Message(kTSSecCredentialsSend, 5, Longs({4}) + "Anna")},
        {"sends a ping", greeting, Client::Message(kTSPingSend, 5)},
        {"calls by an unknown reference", greeting, Client::Message(kTSCallSend, 5, Longs({9}))},
        {"sends a request that isn't supported", greeting, Client::Message(kTSCreateNewKQSend, 5)},
        {"asks for a property", greeting, Client::Message(kTSAppAttrVectorSend, 5, Longs({0, 0}))},
        {"calls a method", greeting, Client::Message(kTSAppDoMethodSend, 5, Longs({0, 0, 0}))},
    };
    for (const auto& each : cases) {
        bool hasFailed = true;
        for (int32_t after = 0; hasFailed && !HasFailure(); after++) {
            constexpr uint32_t kThisMachine = 0x7F000001;
            Client client(PortForCallers(), [this](const auto& done) { RunLoopUntil(done); }, kThisMachine);
            if (!each.before.empty()) {
                client.SendBytes(each.before);
                EXPECT_EQ(client.Receive().header.err, kNoErr);
            }
            client.SendBytes(each.request);
            SCOPED_TRACE(std::string(each.name) + ", without memory after " + std::to_string(after));
            const FailingAllocation fails(after);
            while (!client.HasNews())
                EXPECT_EQ(CodeOf([this] { RunLoop(); }), kNoErr) << "an error of one client stopped the main loop";
            hasFailed = FailingAllocation::HasFailed();
        }
    }
    ConnectAndGreet();
    RunLoopUntil([] { return TSConnectionCount() == 1; });
}

TEST_F(ServerConnections, PassOverAMessageThatHasNoRoom)
{
    constexpr uint32_t kSize = 1300;
    Client& client = ConnectAndGreet();
    const std::string message = Client::Message(kTSAppAttrVectorSend, 5, std::string(kSize, 'x'));
    static bool refused;
    refused = false;
    gAllocRefuseProc = [](size_t size) { return size >= kSize && !std::exchange(refused, true); };
    client.SendBytes(message);
    const TSReply reply = client.Receive();
    gAllocRefuseProc = nullptr;
    EXPECT_EQ(reply.header.err, kMemErr);
    EXPECT_EQ(reply.header.uniqueID, 5u);
    EXPECT_EQ(reply.body, "\14reading data");
    client.Send(kTSPingSend, 6);
    EXPECT_EQ(client.Receive().header.uniqueID, 6u);
}

TEST_F(ServerConnections, ReleaseOnlyWhatTheirClientHolds)
{
    Client& client = ConnectAndGreet();
    ThisApp& app = *m_context->GetThisApp();
    const uint32_t mine = app.CreateJQAppReference(), left = app.CreateJQAppReference(), others = app.CreateJQAppReference();
    for (const uint32_t ref : {mine, left, mine})
        EXPECT_EQ(Served()->AddAppRef(ref), kNoErr);
    m_lines.Take();
    client.Send(kTSReleaseJQAppRef, mine);
    client.Send(kTSReleaseJQAppRef, others);
    client.SendBytes(PingsInOrder(1));
    (void)client.Receive();
    EXPECT_FALSE(JQAppRefIsARefNum(mine));
    EXPECT_TRUE(JQAppRefIsARefNum(others));
    EXPECT_TRUE(Reported("TSHandleHeaderRead: kTSReleaseJQAppRef: couldn't find appRef " + std::to_string(others) + " in serverJQAppRefList"));

    client.Send(kTSClientBye, 0);
    EXPECT_TRUE(client.IsClosed()) << "the connection must close without an answer";
    EXPECT_FALSE(JQAppRefIsARefNum(left));
    EXPECT_TRUE(JQAppRefIsARefNum(others));
    EXPECT_EQ(TSConnectionCount(), 0);
    EXPECT_EQ(JQAppRefRelease(others), kNoErr);
}

class Users : public IServerUserAccess {
public:
    bool MayConnect(const JQContext*, const std::string& credentials) override { return credentials == allowed; }
    std::string allowed = "ann";
};

TEST_F(ServerConnections, AskWhoTheUserIs)
{
    Provided<IServerUserAccess, Users> users;
    Client& client = Connect();
    const std::string ann = Longs({3}) + "ann", bob = Longs({3}) + "bob";
    client.Send(kTSClientSaysHeaveno, 6, Longs({gJQEditorVersion}) + ann);
    EXPECT_EQ(client.Receive().header.err, kNoErr);
    client.Send(kTSSecCredentialsSend, 3, ann);
    EXPECT_EQ(client.Receive().header.uniqueID, 3u);
    client.Send(kTSSecCredentialsSend, 4, bob);
    const TSReply reply = client.Receive();
    EXPECT_EQ(reply.header.msg, kTSSecCredentialsReturn);
    EXPECT_EQ(reply.header.err, 1379);
    EXPECT_TRUE(client.IsClosed());

    Client& old = Connect();
    old.Send(kTSClientSaysHeaveno, 6, "");
    EXPECT_EQ(old.Receive().header.err, 1032) << "old clients must receive the error number that they know";

    Client& other = Connect();
    other.Send(kTSClientSaysHeaveno, 6, Longs({gJQEditorVersion}) + ann);
    EXPECT_EQ(other.Receive().header.err, kNoErr);
    users.allowed = "eve";
    TSHandleACLChange(m_context);
    EXPECT_EQ(other.Receive().header.err, 1379);
    EXPECT_TRUE(other.IsClosed());
}

// -- The server as a whole

TEST_F(ServerConnections, SayGoodbyeWhenTheServerEnds)
{
    Client& client = ConnectAndGreet();
    const uint16_t port = Port();
    EXPECT_NE(port, 0);
    EXPECT_EQ(TSSetServerStatus(m_context, false), kNoErr);
    EXPECT_EQ(Port(), 0);
    EXPECT_EQ(client.Receive().header.msg, kTSServerBye);
    EXPECT_TRUE(client.IsClosed());
    EXPECT_EQ(TSSetServerStatus(m_context, true), kNoErr);
    ConnectAndGreet();
    EXPECT_EQ(TSRestartServer(m_context), kNoErr);
    ConnectAndGreet();
}

TEST_F(ServerConnections, NeedAPort)
{
    EXPECT_EQ(TSSetServerStatus(m_context, false), kNoErr);
    m_context->Config().tcpPort = 70000;
    m_lines.Take();
    EXPECT_EQ(TSSetServerStatus(m_context, true), 8);
    EXPECT_TRUE(Reported("override port = 4464, contextConfig.tcpPort = 70000"));
    EXPECT_EQ(Port(), 0);
}

// If switching the server on or off returns an error, nothing has changed.
TEST_F(ServerConnections, TheServerIsOnOrOffAsItSaysWithoutMemory)
{
    Locator locator;
    Name("The pumps of the north");
    for (const bool on : {false, true}) {
        bool hasFailed = true;
        for (int32_t failing = 0; hasFailed && !HasFailure(); failing++) {
            ASSERT_EQ(TSSetServerStatus(m_context, !on), kNoErr);
            MgErr err = kNoErr;
            {
                const FailingAllocation fails(failing);
                err = CodeOf([&] { return TSSetServerStatus(m_context, on); });
                hasFailed = FailingAllocation::HasFailed();
            }
            EXPECT_EQ(Port() != 0, err ? !on : on) << failing << ": " << err;
        }
    }
}

// A port on which another socket listens.
class TakenPort {
public:
    TakenPort()
    {
        SocketAddress own;
        SocketBind(m_socket.GetFd(), {0, 0});
        SocketListen(m_socket.GetFd(), 1);
        SocketGetAddress(m_socket.GetFd(), &own);
        number = own.port;
    }
    int32_t number = 0;

private:
    JQSocket m_socket{SocketOpen(false)};
};

TEST_F(ServerConnections, StayWhenTheServerMoves)
{
    Client& client = ConnectAndGreet();
    const uint16_t before = Port();
    const auto expectAnswer = [&](uint32_t id) {
        client.Send(kTSPingSend, id);
        EXPECT_EQ(client.Receive().header.uniqueID, id);
    };
    {
        const TakenPort taken;
        m_context->Config().tcpPort = taken.number;
        EXPECT_NE(TSSetServerStatus(m_context, true), kNoErr);
        EXPECT_NE(TSRestartServer(m_context), kNoErr);
        EXPECT_EQ(Port(), before) << "the failed restart must leave the server on its former port";
        ConnectAndGreet();
        expectAnswer(3);
    }
    do  // repeated until it gets a port that was free a moment ago
        m_context->Config().tcpPort = TakenPort().number;
    while (TSSetServerStatus(m_context, true));
    EXPECT_EQ(Port(), m_context->Config().tcpPort);
    EXPECT_NE(Port(), before);
    ConnectAndGreet();
    expectAnswer(4);
}

// The locator may be slow. A name that is removed and published again has to be published in the end.
TEST_F(ServerConnections, FindTheServerByItsNameAfterItWasOff)
{
    Locator locator;
    Name("Pumps");
    EXPECT_EQ(TSSetServerStatus(m_context, false), kNoErr);
    EXPECT_EQ(TSSetServerStatus(m_context, true), kNoErr);
    std::vector<std::string> told;
    const std::vector<std::string> expected{"GET publish?", "GET delete?", "GET publish?"};
    while (told.size() < expected.size())
        for (const std::string& request : locator.Requests(1))
            if (const size_t name = request.find("Pumps"); name != std::string::npos)
                told.push_back(request.substr(0, name));
    EXPECT_EQ(told, expected);
    EXPECT_FALSE(locator.WasHurried());
}

class StrictServer : public ServerConnections {
protected:
    StrictServer() { m_context->Config().tcpParanoid = 1; }
};

TEST_F(StrictServer, LetsInWhoTheAccessListAllows)
{
    ServerAccess& access = m_context->Config().tcp;
    ASSERT_EQ(SetAppAccessList({"-127.0.0.1"}, AccessListKind::kHosts, 181, &access.patterns, &access.list, nullptr), kNoErr);
    EXPECT_TRUE(Connect().IsClosed());
    ASSERT_EQ(SetAppAccessList({"+*"}, AccessListKind::kHosts, 181, &access.patterns, &access.list, nullptr), kNoErr);
    Client& client = ConnectAndGreet();
    TSHandleACLChange(m_context);
    client.Send(kTSPingSend, 3);
    EXPECT_EQ(client.Receive().header.uniqueID, 3u) << "a client that is still allowed was disconnected";
    ASSERT_EQ(SetAppAccessList({"-127.0.0.1"}, AccessListKind::kHosts, 181, &access.patterns, &access.list, nullptr), kNoErr);
    TSPostACLChange(m_context);
    EXPECT_EQ(client.Receive().header.err, 1379);
    EXPECT_TRUE(client.IsClosed());
}

TEST_F(StrictServer, HasNamesLookedUpByOthersThanTheMainLoop)
{
    const KnownNames names;
    ServerAccess& access = m_context->Config().tcp;
    const auto allow = [&](const char* pattern) { return SetAppAccessList({pattern}, AccessListKind::kHosts, 181, &access.patterns, &access.list, nullptr); };
    ASSERT_EQ(allow("+stranger.example"), kNoErr);
    EXPECT_TRUE(Connect().IsClosed());
    ASSERT_EQ(allow("+panel.example"), kNoErr);
    Client& client = ConnectAndGreet();
    ASSERT_EQ(allow("-panel.example"), kNoErr);
    TSHandleACLChange(m_context);
    EXPECT_EQ(client.Receive().header.err, 1379);
    EXPECT_TRUE(client.IsClosed());
    EXPECT_GE(names.ByOthers(), 3);
    EXPECT_EQ(names.ByMainLoop(), 0);
}

TEST_F(StrictServer, SendsNobodyAwayBecauseMemoryIsShort)
{
    const TimeLimit limit;
    const KnownNames names;
    ServerAccess& access = m_context->Config().tcp;
    ASSERT_EQ(SetAppAccessList({"+panel.example"}, AccessListKind::kHosts, 181, &access.patterns, &access.list, nullptr), kNoErr);
    const AccessRulesNow rules = RulesOf(m_context, &ContextConfig::tcp);
    bool hasFailed = true;
    for (int32_t after = 0; hasFailed && !HasFailure(); after++) {
        std::optional<bool> mayStay;
        const AccessAnswer answer = [&](bool isAllowed) { mayStay = isAllowed; };
        const FailingAllocation fails(after);
        AskAccessList(rules, 0x7F000001, answer);
        while (!mayStay)
            (void)CodeOf([this] { RunLoop(); });
        hasFailed = FailingAllocation::HasFailed();
        EXPECT_TRUE(*mayStay) << after;
    }
}

// Looking up a name takes seconds, and the access list may be changed meanwhile.
class SlowNames : public StrictServer {
protected:
    void Allow(const std::vector<std::string>& patterns)
    {
        ServerAccess& access = m_context->Config().tcp;
        ASSERT_EQ(SetAppAccessList(patterns, AccessListKind::kHosts, 181, &access.patterns, &access.list, nullptr), kNoErr);
        TSHandleACLChange(m_context);
    }
    void AwaitLookUp()
    {
        RunLoopUntil([&] { return names.ByOthers() > m_seen; });
        m_seen = names.ByOthers();
    }
    void AwaitAnswers()
    {
        const auto areThere = [] { return AwaitErrands(ErrandFor::kNewcomers, 0); };
        do {
            RunLoopUntil(areThere);
            RunLoop();  // if the answer came too late, the engine asks again
        } while (!areThere());
    }
    const KnownNames names;

    int32_t m_seen = 0;
};

TEST_F(SlowNames, LetNobodyInWhoIsNotAllowedAnyMore)
{
    Allow({"+panel.example"});
    names.AnswerLater(true);
    Client& client = Connect();
    AwaitLookUp();
    Allow({"-127.0.0.1"});
    names.AnswerLater(false);
    client.Send(kTSClientSaysHeaveno, 6, Client::Longs({gJQEditorVersion, 0}));
    EXPECT_TRUE(client.IsClosed());
}

TEST_F(SlowNames, KeepWhoIsAllowedAgain)
{
    Allow({"+panel.example"});
    ConnectAndGreet();
    AwaitAnswers();
    names.AnswerLater(true);
    Allow({"+*", "-panel.example"});
    AwaitLookUp();
    Allow({"+panel.example"});
    AwaitLookUp();
    names.AnswerLater(false);
    AwaitAnswers();
    EXPECT_EQ(TSConnectionCount(), 1);
}

TEST_F(ServerConnections, EndWithClientsWhoNeverGreet)
{
    Connect();
    RunLoopUntil([] { return TSConnectionCount() == 1; });
    const auto stranger = Served();
    EXPECT_TRUE(IsWatched(stranger->Socket()));
    AdvanceClock(61'000);
    ConnectAndGreet();  // makes the engine look at the clock again, as it watches the sockets
    RunLoopUntil([&] { return !stranger->Socket(); });
    EXPECT_EQ(TSConnectionCount(), 1);
}

}  // namespace
