// Clients connect to the engine as people start it.
#include "external/Installed.h"
#include "host/connection/RTEstablish.h"
#include "instruments/TagExchange.h"
#include "remotecall/Messages.h"
#include "support/PrefFile.h"
#include "support/Program.h"
#include "support/TempRoot.h"
#include <arpa/inet.h>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

// Starts the real engine as a process of its own in a temporary root and talks to it over a TCP
// socket. A test writes the preferences first, then starts the engine, then calls ConnectTo, which
// reads the port from the engine's output. Send and Receive move whole headers as raw memory, and
// a test must read the tail of an answer itself before it waits for the next header. The tests end
// the engine by SIGINT and expect exit code 0.
class HostLink : public testing::Test {
protected:
    ~HostLink() override { close(m_socket); }

    // Connects to the listener whose port follows the text in `before` in the engine's output.
    void ConnectTo(Program& engine, const std::string& before = "Protocol Server started on Internet on port = ")
    {
        ASSERT_TRUE(engine.WaitFor(before)) << engine.Seen();
        const std::string seen = engine.Seen();
        sockaddr_in address{};
        address.sin_family = AF_INET;
        // The preferences give port 0, so the system chooses a free one and the engine prints it.
        // stoi stops at the first character that isn't a digit.
        address.sin_port = htons(uint16_t(std::stoi(seen.substr(seen.find(before) + before.size()))));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        ASSERT_EQ(connect(m_socket, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    }
    template <class Header> void Send(const Header& header) { ASSERT_EQ(write(m_socket, &header, sizeof header), ssize_t(sizeof header)); }
    template <class Header> Header Receive()
    {
        // MSG_WAITALL blocks until the whole header is there or the connection ends. What didn't
        // arrive stays zero.
        Header header{};
        EXPECT_EQ(recv(m_socket, &header, sizeof header, MSG_WAITALL), ssize_t(sizeof header));
        return header;
    }

    TempRoot m_root;
    const int m_socket = socket(AF_INET, SOCK_STREAM, 0);
};

TEST_F(HostLink, IsServedUntilTheEngineEnds)
{
    PutPrefs("[jqrt]\ndebugging=True\nRT_FPProtocol.Port=0\n");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    ConnectTo(engine);
    RTEstablishHeader hello{};
    hello.verifier = kRTVerifier;
    hello.protocolVersion = kRTProtocolVersion;
    Send(hello);
    const auto answer = Receive<RTEstablishHeader>();
    EXPECT_EQ(answer.result, 0u);
    EXPECT_EQ(answer.apiVersion, 0x10008000u);

    RTCommandHeader ping{};
    ping.sequence = 7;
    ping.opCode = kOpPing;
    Send(ping);
    const auto pong = Receive<RTCommandHeader>();
    EXPECT_EQ(pong.opCode, kOpPingAck);
    EXPECT_EQ(pong.answers, 7u);

    RTCommandHeader settings{};
    settings.sequence = 8;
    settings.opCode = kOpGetCfgInfo;
    Send(settings);
    const auto shown = Receive<RTCommandHeader>();
    EXPECT_EQ(shown.opCode, kOpGetCfgInfoAck);
    EXPECT_EQ(shown.error, 0);
    // The tail has to leave the socket completely, or the last Receive below would take settings
    // text for a header.
    std::string values(shown.tailLength, '\0');
    EXPECT_EQ(recv(m_socket, values.data(), values.size(), MSG_WAITALL), ssize_t(values.size()));
    EXPECT_NE(values.find("startup.rtexe"), std::string::npos);

    EXPECT_EQ(engine.End(SIGINT), 0) << engine.Seen();
    // What the engine sent before it ended is still in this socket's buffer, so it can be read
    // after the process has gone.
    EXPECT_EQ(Receive<RTCommandHeader>().opCode, kOpDisconnect);
}

// Open instruments are marked. The first search hangs, and must not delay the host's other questions.
TEST_F(HostLink, OffersInstrumentsToHosts)
{
    const std::string sign = m_root.HostPath() / "finds";
    // The engine inherits the environment when it starts, so this must be set before. The search
    // waits for the file at this path, which the test creates once the ping is answered.
    setenv("VISA_FINDS_WITH", sign.c_str(), 1);
    InstallModule("visa32.out");
    std::filesystem::copy_file(UNIT_FILES "/hark.kq", m_root.HostPath() / "c/hark.kq");
    PutPrefs("[jqrt]\ndebugging=True\nRT_FPProtocol.Port=0\nRTTarget.LaunchAppAtBoot=True\nRTTarget.ApplicationPath=/c/hark.kq\n");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    ConnectTo(engine);
    ASSERT_TRUE(engine.WaitFor("Reads")) << engine.Seen();
    RTEstablishHeader hello{};
    hello.verifier = kRTVerifier;
    hello.protocolVersion = kRTProtocolVersion;
    Send(hello);
    EXPECT_EQ(Receive<RTEstablishHeader>().result, 0u);

    const std::string question = FlattenCompatibilityTagInfo({.tagType = kVISATag, .displayFilter = 0x2000});
    RTCommandHeader names{}, ping{};
    names.sequence = 7;
    names.opCode = kOpUpdateRemoteTagList;
    names.tailLength = uint32_t(question.size());
    ping.sequence = 8;
    ping.opCode = kOpPing;
    // The question goes first and the ping second, yet the ping's answer must come first. The
    // search can't have ended by then, because its file doesn't exist yet.
    Send(names);
    ASSERT_EQ(write(m_socket, question.data(), question.size()), ssize_t(question.size()));
    Send(ping);
    EXPECT_EQ(Receive<RTCommandHeader>().opCode, kOpPingAck);
    (void)std::ofstream(sign);
    const auto shown = Receive<RTCommandHeader>();
    EXPECT_EQ(shown.opCode, kOpUpdateRemoteTagListAck);
    std::string list(shown.tailLength, '\0');
    EXPECT_EQ(recv(m_socket, list.data(), list.size(), MSG_WAITALL), ssize_t(list.size()));
    for (const char* const part : {"GPIB2::5::INSTR", "ASRL1::INSTR", "\x02\x20\x01", "\x03\x20\x01"})
        EXPECT_NE(list.find(part), std::string::npos) << part;
    EXPECT_EQ(engine.End(SIGINT), 0) << engine.Seen();
    unsetenv("VISA_FINDS_WITH");
}

TEST_F(HostLink, CallsFromOtherEnginesAreAnswered)
{
    // ConnectTo uses the loopback address, so that address is on the access list. Both ports are
    // 0, and the text given to ConnectTo picks the right one of the printed numbers.
    PutPrefs("[jqrt]\ndebugging=True\nRT_FPProtocol.Port=0\nserver.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\n");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    ConnectTo(engine, "TSSetServerStatus: Listener Created on Port ");
    ASSERT_TRUE(engine.WaitFor("Welcome")) << engine.Seen();
    Send(TSMessageHeader{0, kTSClientSaysHeaveno, 6, 0});
    EXPECT_EQ(Receive<TSMessageHeader>().uniqueID, 6u);
    Send(TSMessageHeader{0, kTSPingSend, 7, 0});
    EXPECT_EQ(Receive<TSMessageHeader>().uniqueID, 7u);
    EXPECT_EQ(engine.End(SIGINT), 0) << engine.Seen();
    EXPECT_EQ(Receive<TSMessageHeader>().msg, kTSServerBye);
}
