// An application context whose server of remote calls listens, and clients that the test plays over sockets. The test's thread is the
// main loop.
#pragma once
#include "../context/ContextTesting.h"
#include "../net/NetFixture.h"
#include "config/Settings.h"
#include "core/ByteOrder.h"
#include "remotecall/ServerConnection.h"
#include "remotecall/TSServer.h"
#include "server/AccessSettings.h"
#include "server/AppServerExec.h"
#include <functional>

struct TSReply {
    TSMessageHeader header;
    std::string body;
};

class RemoteServerTest : public ContextTest {
protected:
    explicit RemoteServerTest(const std::string& settings = "")
        : ContextTest("server.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\nserviceLocatorEnabled=False\n" + settings)
    {
        EXPECT_EQ(OccurrenceManagerService()->Init(), kNoErr);
        EXPECT_EQ(ConnectionManagerService()->Init(), kNoErr);
        EXPECT_EQ(ReadSettings(true), kNoErr);
        EXPECT_EQ(GetAppServerService()->Init(), kNoErr);
        Component<IKQServerSecurity>::Provide(GetKQServerSecurity());
        m_context = Open("Main", 0, GetConfigManager());
        EXPECT_EQ(InitTCPServer(), kNoErr);
        TSAllowIncomingConnections();
    }
    ~RemoteServerTest() override
    {
        m_clients.clear();
        TSUninit();
        RunLoop();
        EXPECT_EQ(CloseJQContextObj(&m_context), kNoErr);
        RunLoop();
        Component<IKQServerSecurity>::Provide(nullptr);
        EXPECT_EQ(GetAppServerService()->Uninit(), kNoErr);
        DisposeSettings();
        EXPECT_EQ(ConnectionManagerService()->Uninit(), kNoErr);
        EXPECT_EQ(OccurrenceManagerService()->Uninit(), kNoErr);
    }

    uint16_t Port() const { return uint16_t(GetRemoteCallServer()->ListeningPort(m_context)); }

    void RunLoop()
    {
        ProcessThreadOccurrences();
        m_main.RunPosted();
    }
    void RunLoopUntil(const std::function<bool()>& done)
    {
        while (!done()) {
            RunLoop();
            ThSleep(1);
        }
    }
    bool Reported(std::string_view text)
    {
        return std::ranges::any_of(m_lines.Take(), [&](const DebugLine& line) { return line.text.find(text) != std::string::npos; });
    }

    // Connected to the context's server; closed with the object.
    class Client {
    public:
        explicit Client(RemoteServerTest& test) : m_test(test)
        {
            NCAddr addr{};
            addr.ip = 0x7F000001;
            addr.port = test.Port();
            EXPECT_EQ(Await(NCConnectLow(nullptr, &addr, Done, reinterpret_cast<uint32_t>(this), -1, &m_socket, 0, nullptr, 0)), kNoErr);
        }
        ~Client() { NCClose(m_socket); }
        Client(const Client&) = delete;

        uint32_t Socket() const { return m_socket; }
        void SendBytes(const std::string& bytes)
        {
            auto size = int32_t(bytes.size());
            (void)Await(NCWriteTimed(m_socket, bytes.data(), &size, -1, Done, reinterpret_cast<uint32_t>(this)));
        }
        static std::string Message(uint32_t msg, uint32_t uniqueID, const std::string& body = "", MgErr err = kNoErr)
        {
            return Longs({uint32_t(err), msg, uniqueID, uint32_t(body.size())}) + body;
        }
        static std::string Longs(std::initializer_list<uint32_t> values)
        {
            std::string bytes;
            for (const uint32_t value : values)
                for (int32_t shift = 24; shift >= 0; shift -= 8)
                    bytes += char(value >> shift);
            return bytes;
        }
        void Send(uint32_t msg, uint32_t uniqueID, const std::string& body = "", MgErr err = kNoErr) { SendBytes(Message(msg, uniqueID, body, err)); }

        MgErr Receive(void* data, int32_t size)
        {
            return Await(NCReadTimed(m_socket, data, &size, -1, Done, reinterpret_cast<uint32_t>(this), kReadAll));
        }
        TSReply Receive()
        {
            TSReply reply{};
            EXPECT_EQ(Receive(&reply.header, sizeof reply.header), kNoErr);
            reply.body.resize(reply.header.length);
            EXPECT_EQ(Receive(reply.body.data(), int32_t(reply.body.size())), kNoErr);
            return reply;
        }
        bool IsClosed()  // with nothing more to come
        {
            uint8_t byte;
            return Receive(&byte, 1) != kNoErr;
        }

        TSReply Greet(uint32_t version = gJQEditorVersion)
        {
            Send(kTSClientSaysHeaveno, 6, Longs({version, 0}));
            return Receive();
        }

    private:
        static void Done(NCEvt* event, uint32_t)
        {
            auto* const client = reinterpret_cast<Client*>(event->refcon);
            client->m_result = event->err;
            client->m_done = true;
        }
        MgErr Await(MgErr err)
        {
            if (err != kInProgressErr)
                return err;
            m_test.RunLoopUntil([this] { return std::exchange(m_done, false); });
            return m_result;
        }

        RemoteServerTest& m_test;
        uint32_t m_socket = 0;
        bool m_done = false;
        MgErr m_result = kNoErr;
    };
    Client& Connect() { return *m_clients.emplace_back(std::make_unique<Client>(*this)); }
    Client& ConnectAndGreet()
    {
        Client& client = Connect();
        EXPECT_EQ(client.Greet().header.err, kNoErr);
        return client;
    }
    // This engine's end of the client who came last.
    std::shared_ptr<ServerConnection> Served()
    {
        const auto all = AllConnections();
        return all.empty() ? nullptr : std::static_pointer_cast<ServerConnection>(all.back());
    }

    JQContext* m_context = nullptr;
    std::vector<std::unique_ptr<Client>> m_clients;
};
