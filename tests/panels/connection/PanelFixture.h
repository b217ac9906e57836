// Panel clients that the test controls over sockets, and a stand-in for the web server. The test's thread is the main loop.
#pragma once
#include "PanelClient.h"
#include "core/threads/ThEvent.h"
#include "linker/graph/LinkTable.h"
#include "net/ContextOnNetwork.h"
#include "panels/connection/AdoptedSocket.h"
#include "panels/serving/FPServerConnection.h"

// Plays the web server's object for a connection that it has accepted.
class AdoptedConn final : public FPPAdoptedConn {
public:
    explicit AdoptedConn(int32_t fd) : m_fd(fd) { s_live++; }
    void Release() override
    {
        EXPECT_EQ(SocketClose(m_fd), 0) << "the socket was already closed";
        s_live--;
        delete this;
    }
    int32_t Port() override { return 4711; }
    const char* Address() override { return "127.0.0.1"; }
    int32_t Descriptor() override { return m_fd; }
    // Only the switch to non-blocking is carried out; a request for blocking fails with -1.
    int32_t SetBlocking(int32_t on) override { return on ? -1 : SocketSetNonBlocking(m_fd); }
    int32_t Receive(char* to, int32_t size) override { return Result(SocketReceive(m_fd, to, size)); }
    int32_t Send(const char* from, int32_t size) override { return Result(SocketSend(m_fd, from, size)); }

    static inline std::atomic<int32_t> s_live = 0;

private:
    // Sizes and 0 pass through, -1 means that the socket would have to wait, and other errors come
    // back as their negated number.
    static int32_t Result(int32_t result) { return result >= 0 ? result : SocketError() == EWOULDBLOCK ? -1 : -SocketError(); }
    const int32_t m_fd;
};

class PanelTest : public ContextOnNetwork {
protected:
    explicit PanelTest(const std::string& settings = "") : ContextOnNetwork(settings)
    {
        InitLinker();
        EXPECT_EQ(StartFrontPanels(), kNoErr);
    }
    ~PanelTest() override
    {
        // The order matters: the clients' ends close first, then the server stops, and the loop
        // runs once more before every AdoptedConn must have been released.
        m_clients.clear();
        StopFrontPanels();
        RunLoop();
        EXPECT_EQ(AdoptedConn::s_live, 0);
        UninitLinker();
    }

    using Client = PanelClient;
    // The client belongs to m_clients. The reference stays valid when more clients connect,
    // because the vector holds pointers and only these move.
    Client& Connect()
    {
        const int32_t listener = SocketOpen(false);
        // Port 0 lets the system choose a free port, which SocketGetAddress reads back for the
        // client.
        SocketAddress address{0x7F000001, 0};
        EXPECT_EQ(SocketBind(listener, address), 0);
        EXPECT_EQ(SocketListen(listener, 1), 0);
        EXPECT_EQ(SocketGetAddress(listener, &address), 0);
        Client& client = *m_clients.emplace_back(std::make_unique<Client>(address.port, [this](const auto& done) { RunLoopUntil(done); }));
        const size_t before = AllFPConnections().size();
        // The new object is not kept here, as it deletes itself in Release, where it also closes
        // the accepted socket.
        EXPECT_EQ(FPPAdoptConnection(new AdoptedConn(SocketAccept(listener, &address))), kNoErr);
        EXPECT_EQ(SocketClose(listener), 0);
        // The loop has to run until the connection is listed. Comparing with the earlier count
        // makes this work for a second client too.
        RunLoopUntil([&] { return AllFPConnections().size() > before; });
        return client;
    }
    Client& ConnectAndAskIn()
    {
        Client& client = Connect();
        EXPECT_EQ(client.AskIn(), kNoErr);
        return client;
    }
    void RunLoopUntilAllHaveGone()
    {
        RunLoopUntil([] { return AllFPConnections().empty(); });
    }

    std::vector<std::unique_ptr<Client>> m_clients;
};
