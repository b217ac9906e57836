// An application context with the embedded-host protocol, and a development host that the test plays over a socket. The test's
// thread is the main loop.
#pragma once
#include "../context/ContextTesting.h"
#include "../net/NetFixture.h"
#include "../net/SocketClient.h"
#include "config/Settings.h"
#include "core/threads/ThThread.h"
#include "host/RTEmbExecBehavior.h"
#include "host/connection/RTEstablish.h"
#include "linker/graph/LinkTable.h"
#include <functional>

class HostTest : public ContextTest {
protected:
    explicit HostTest(const std::string& settings = "") : ContextTest("RT_FPProtocol.Port=0\nserviceLocatorEnabled=False\n" + settings)
    {
        EXPECT_EQ(OccurrenceManagerService()->Init(), kNoErr);
        EXPECT_EQ(ConnectionManagerService()->Init(), kNoErr);
        EXPECT_EQ(ReadSettings(true), kNoErr);
        InitLinker();
        gNewDefaultExecBehavior = []() -> TargetExecBehavior* { return new RTEmbExecBehavior; };
        m_context = Open("Main", 0, GetConfigManager());
        m_protocol = m_context->GetRTProtocol();
    }
    ~HostTest() override
    {
        m_hosts.clear();
        EXPECT_EQ(CloseJQContextObj(&m_context), kNoErr);
        RunLoop();
        gNewDefaultExecBehavior = nullptr;
        UninitLinker();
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
        while (!done()) {
            RunLoop();
            ThSleep(1);
        }
    }

    // Connected to the context's listener, and closed with the object.
    class Host : public SocketClient {
    public:
        explicit Host(HostTest& test)
            : SocketClient(test.m_protocol->Port(), [&test](const std::function<bool()>& done) { test.RunLoopUntil(done); })
        {
        }

        // The answer's result bits.
        uint32_t Establish(uint32_t verifier = kRTVerifier, uint32_t version = kRTProtocolVersion)
        {
            RTEstablishHeader header{};
            header.verifier = verifier;
            header.protocolVersion = version;
            EXPECT_EQ(Send(&header, sizeof header), kNoErr);
            return ReceiveAnswer().result;
        }
        RTEstablishHeader ReceiveAnswer()
        {
            RTEstablishHeader answer{};
            EXPECT_EQ(Receive(&answer, sizeof answer), kNoErr);
            return answer;
        }

        struct Message {
            RTCommandHeader header;
            std::string tail;
        };
        void SendCommand(int32_t opCode, const std::string& tail = "", uint32_t targetChannel = 0, std::initializer_list<uint32_t> args = {})
        {
            RTCommandHeader header{};
            header.sequence = ++m_sequence;
            header.opCode = opCode;
            header.targetChannel = targetChannel;
            std::copy(args.begin(), args.end(), header.args);
            header.tailLength = uint32_t(tail.size());
            const std::string bytes = std::string(reinterpret_cast<char*>(&header), sizeof header) + tail;
            EXPECT_EQ(Send(bytes.data(), int32_t(bytes.size())), kNoErr);
        }
        Message ReceiveMessage()
        {
            Message message{};
            EXPECT_EQ(Receive(&message.header, sizeof message.header), kNoErr);
            message.tail.resize(message.header.tailLength);
            EXPECT_EQ(Receive(message.tail.data(), int32_t(message.tail.size())), kNoErr);
            return message;
        }
        uint32_t Sequence() const { return m_sequence; }  // of the command sent last

    private:
        uint32_t m_sequence = 0;
    };
    Host& Connect() { return *m_hosts.emplace_back(std::make_unique<Host>(*this)); }
    Host& ConnectAndEstablish()
    {
        Host& host = Connect();
        EXPECT_EQ(host.Establish(), 0u);
        return host;
    }

    JQContext* m_context = nullptr;
    RTProtocol* m_protocol = nullptr;
    std::vector<std::unique_ptr<Host>> m_hosts;
};
