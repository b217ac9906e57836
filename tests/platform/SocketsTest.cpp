// Two objects of each kind exist side by side: what is meant for one must never reach the other.
#include "platform/Sockets.h"
#include <arpa/inet.h>
#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <gtest/gtest.h>
#include <memory>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/resource.h>
#include <thread>

namespace {

// Addresses are kept in network byte order, hence the conversion.
const uint32_t kThisMachine = htonl(0x7F000001);

// Owns one descriptor and closes it at the end of its scope. It can't be copied, as two owners
// would close the same number twice, and by then it might belong to another socket.
struct Socket {
    explicit Socket(int32_t number) : fd(number) {}
    ~Socket() { SocketClose(fd); }
    Socket(const Socket&) = delete;
    const int32_t fd;
};

// Port 0 lets the system choose a free port, so tests don't collide with other programs. The
// address must therefore be read back before anybody can connect or send to it.
SocketAddress Bind(const Socket& socket)
{
    SocketAddress own;
    EXPECT_EQ(SocketBind(socket.fd, {kThisMachine, 0}), 0);
    EXPECT_EQ(SocketGetAddress(socket.fd, &own), 0);
    return own;
}

// Reads once, at most 100 bytes. A failure (-1) becomes an empty string, just like the end of a
// connection, so callers can't tell the two apart.
std::string Receive(const Socket& socket, SocketAddress* from = nullptr)
{
    char text[100];
    return {text, size_t(std::max(SocketReceive(socket.fd, text, sizeof text, from), 0))};
}

// With 0 it only looks, with -1 it waits until something arrives.
bool CanRead(const Socket& socket, int32_t ms)
{
    std::vector<SocketWait> one{{socket.fd, true, false}};
    return SocketsWait(one, ms) == 1 && one[0].canRead;
}

// Connects or disconnects the calling thread's own network, which has only the loopback.
bool PlugIn(bool in)
{
    ifreq loopback{};
    std::strcpy(loopback.ifr_name, "lo");
    // The call replaces the whole set of flags, so 0 takes the interface down.
    loopback.ifr_flags = in ? IFF_UP : 0;
    // The socket only serves as a handle for the request; nothing is sent through it.
    const int32_t fd = SocketOpen(true);
    const bool isDone = !ioctl(fd, SIOCSIFFLAGS, &loopback);
    (void)SocketClose(fd);
    return isDone;
}

}  // namespace

TEST(Sockets, ConnectionsStayApart)
{
    const Socket listeners[] = {Socket(SocketOpen(false)), Socket(SocketOpen(false))};
    const Socket clients[] = {Socket(SocketOpen(false)), Socket(SocketOpen(false))};
    std::array<SocketAddress, 2> addresses;
    for (int i = 0; i < 2; i++) {
        addresses[i] = Bind(listeners[i]);
        ASSERT_EQ(SocketListen(listeners[i].fd, 1 + i), 0);
    }
    EXPECT_NE(addresses[0], addresses[1]);
    // The system completes these connections from the listeners' queues, so one thread can connect
    // first and accept afterwards.
    for (int i = 0; i < 2; i++)
        ASSERT_EQ(SocketConnect(clients[i].fd, addresses[i]), 0);
    std::array<SocketAddress, 2> peers, own;
    const Socket servers[] = {Socket(SocketAccept(listeners[0].fd, &peers[0])), Socket(SocketAccept(listeners[1].fd, &peers[1]))};
    for (int i = 0; i < 2; i++) {
        EXPECT_EQ(SocketGetAddress(clients[i].fd, &own[i]), 0);
        // What the server sees as its peer must be the address that the client has itself. This
        // would fail if a listener had accepted the other one's client.
        EXPECT_EQ(peers[i], own[i]);
        EXPECT_EQ(SocketSetOption(clients[i].fd, SocketOption::kNoDelay, i), 0);
        EXPECT_EQ(SocketSetNonBlocking(servers[i].fd), 0);
        // Nothing has been sent yet, so a non-blocking socket must fail at once with EAGAIN
        // instead of waiting. `own[i]` is just a place for the byte that doesn't come.
        EXPECT_EQ(SocketReceive(servers[i].fd, &own[i], 1), -1);
        EXPECT_EQ(SocketError(), EAGAIN);
    }
    // The second pair goes first, so that data delivered to the wrong server would show up while
    // the first must still be silent.
    EXPECT_EQ(SocketSend(clients[1].fd, "second", 6), 6);
    EXPECT_TRUE(CanRead(servers[1], -1));
    EXPECT_FALSE(CanRead(servers[0], 0));
    EXPECT_EQ(SocketSend(clients[0].fd, "first", 5), 5);
    EXPECT_TRUE(CanRead(servers[0], -1));
    EXPECT_EQ(Receive(servers[0]), "first");
    EXPECT_EQ(Receive(servers[1]), "second");

    for (int i = 0; i < 2; i++) {
        const Socket late(SocketOpen(false));
        EXPECT_EQ(SocketStopListening(listeners[i].fd), 0);
        EXPECT_EQ(SocketConnect(late.fd, addresses[i]), -1);
    }
    const Socket refused(SocketOpen(false)), unbound(SocketOpen(false));
    // `unbound` has a port but doesn't listen, so the system refuses the connection.
    EXPECT_EQ(SocketConnect(refused.fd, Bind(unbound)), -1);
    EXPECT_EQ(SocketError(), ECONNREFUSED);
    // Starts as -1, so that the 0 expected below proves that the call has written it.
    int32_t error = -1;
    EXPECT_EQ(SocketGetPending(clients[0].fd, &error), 0);
    EXPECT_EQ(error, 0);
    EXPECT_EQ(SocketGetPending(-1, &error), -1);
}

// The client has sent a line that the server doesn't read, and reads slowly itself.
TEST(Sockets, DeliverAllThatWasSentBeforeTheyWereClosed)
{
    const Socket listener(SocketOpen(false)), client(SocketOpen(false));
    const SocketAddress address = Bind(listener);
    ASSERT_EQ(SocketListen(listener.fd, 1), 0);
    ASSERT_EQ(SocketConnect(client.fd, address), 0);
    SocketAddress peer;
    size_t sent = 0, received = 0;
    {
        // This socket is closed at the end of the block with "line" still unread. A plain close
        // would then reset the TCP connection, and the client could lose data that was already
        // sent.
        const Socket server(SocketAccept(listener.fd, &peer));
        ASSERT_EQ(SocketSend(client.fd, "line", 4), 4);
        // Without this wait, the line might arrive only after the close, and the test would miss
        // the case it is about.
        ASSERT_TRUE(CanRead(server, -1));
        ASSERT_EQ(SocketSetNonBlocking(server.fd), 0);
        const std::string much(100000, 'x');
        // Sends until the buffers are full and the non-blocking call returns -1. `sent` adds up
        // what was really accepted, also of partial sends, and counts the failure as 0.
        for (int32_t count = 1; count > 0; sent += size_t(std::max(count, 0)))
            count = SocketSend(server.fd, much.data(), int32_t(much.size()));
    }
    // An empty result ends the loop, be it the orderly end or an error; the comparison of the sums
    // tells which it was.
    while (const size_t count = Receive(client).size())
        received += count;
    EXPECT_EQ(received, sent);
}

TEST(Sockets, DatagramsReachWhomTheyAreFor)
{
    const Socket sender(SocketOpen(true)), first(SocketOpen(true)), second(SocketOpen(true));
    // The sender is bound too, so that its address is known and can be compared with what the
    // receivers see.
    const SocketAddress from = Bind(sender), toFirst = Bind(first), toSecond = Bind(second);
    EXPECT_EQ(SocketSend(sender.fd, "2", 1, &toSecond), 1);
    EXPECT_EQ(SocketSend(sender.fd, "one", 3, &toFirst), 3);
    for (const auto& [socket, text] : {std::pair(&first, "one"), std::pair(&second, "2")}) {
        SocketAddress seen;
        EXPECT_EQ(Receive(*socket, &seen), text);
        EXPECT_EQ(seen, from);
    }
}

TEST(Sockets, WaitTellsWhichAreReady)
{
    int32_t a[2], b[2];
    ASSERT_EQ(WakeUpChannelOpen(a), 0);
    ASSERT_EQ(WakeUpChannelOpen(b), 0);
    const Socket ends[] = {Socket(a[0]), Socket(a[1]), Socket(b[0]), Socket(b[1])};
    // The index of the channel's waiting end; the end that wakes it follows. Channel 0 comes
    // twice, to show that it works again after it was drained.
    for (const int woken : {0, 2, 0}) {
        WakeUp(ends[woken + 1].fd);
        // Two wake-ups before one drain: the drain must remove both, or CanRead would still find
        // something below.
        WakeUp(ends[woken + 1].fd);
        std::vector<SocketWait> all{{ends[0].fd, true, false}, {ends[2].fd, true, false}, {ends[1].fd, false, false}, {12345, true, false}};
        // One woken channel and one bad descriptor make 2. The third entry asks for nothing and
        // isn't counted.
        EXPECT_EQ(SocketsWait(all, -1), 2);
        EXPECT_EQ(all[0].canRead, woken == 0);
        EXPECT_EQ(all[1].canRead, woken == 2);
        EXPECT_TRUE(all[3].isBad);
        WakeUpDrain(ends[woken].fd);
        EXPECT_FALSE(CanRead(ends[woken], 0));
    }
}

// An engine with many clients waits for all of them in one call. The system refuses lists longer than the number of files that may be open.
TEST(Sockets, AreWaitedForHoweverManyThereAre)
{
    rlimit files{};
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &files), 0);
    std::vector<std::unique_ptr<Socket>> ends;
    std::vector<SocketWait> all;
    for (int i = 0; i < 20; i++) {
        int32_t channel[2];
        ASSERT_EQ(WakeUpChannelOpen(channel), 0);
        for (const int32_t end : channel)
            ends.push_back(std::make_unique<Socket>(end));
        // Channel k thus has the entries 2k and 2k + 1 here, and in `ends` its waiting end is 2k
        // and its waking end 2k + 1. For channel 19, ends[39] is woken and all[38] and all[39]
        // become readable.
        all.insert(all.end(), 2, {channel[0], true, false});  // each socket is in the list twice, as two waits may concern it
    }
    for (const rlim_t limit : {files.rlim_cur, rlim_t(10)}) {  // the second limit is set while the sockets are open
        // The hard limit stays as it is, since otherwise the old soft limit couldn't be restored
        // at the end.
        const rlimit lower{limit, files.rlim_max};
        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &lower), 0);
        EXPECT_EQ(SocketsWait(all, 0), 0);
        EXPECT_EQ(SocketsWait(all, 20), 0);
        for (const size_t woken : {0, 19}) {
            WakeUp(ends[2 * woken + 1]->fd);
            // Both entries of the socket are marked, but it counts once.
            EXPECT_EQ(SocketsWait(all, -1), 1);
            for (size_t i = 0; i < all.size(); i++)
                EXPECT_EQ(all[i].canRead, i / 2 == woken) << i;
            WakeUpDrain(ends[2 * woken]->fd);
        }
    }
    setrlimit(RLIMIT_NOFILE, &files);
}

TEST(Sockets, KnowAddresses)
{
    EXPECT_EQ(AddressesOfHost("127.0.0.1"), std::vector{kThisMachine});
    EXPECT_EQ(AddressesOfHost("10.1.2.3"), std::vector{uint32_t(htonl(0x0A010203))});
    EXPECT_TRUE(AddressesOfHost("").empty());
    std::vector<uint32_t> once, twice;
    ASSERT_TRUE(AddressesOfInterfaces(&once));
    EXPECT_EQ(std::ranges::count(once, kThisMachine), 1);
    twice = once;
    ASSERT_TRUE(AddressesOfInterfaces(&twice));
    // The second call got a list that was already filled: it must append to it, not replace it.
    EXPECT_EQ(twice.size(), 2 * once.size());
}

TEST(Sockets, NoticePeersWhoVanishWithoutAWord)
{
    bool isAllowed = false;
    // unshare() moves only the calling thread to a new network, so a thread of its own keeps the
    // other tests on the real one.
    std::thread([&] {
        // The order matters: if unshare() fails, PlugIn isn't called and can't touch the machine's
        // own loopback. In a new network, the loopback is down at first.
        isAllowed = !unshare(CLONE_NEWNET) && PlugIn(true);
        if (!isAllowed)
            return;
        SocketAddress address{0x7F000001, 0};
        const int32_t listener = SocketOpen(false), peer = SocketOpen(false);
        ASSERT_EQ(SocketBind(listener, address) | SocketListen(listener, 1) | SocketGetAddress(listener, &address), 0);
        ASSERT_EQ(SocketConnect(peer, address), 0);
        const int32_t own = SocketAccept(listener, &address);
        ASSERT_EQ(SocketWatchPeer(own, 1000), 0);
        // From here on, no packet gets through, not even one that ends the connection. Only the
        // watch set above can end the receive.
        ASSERT_TRUE(PlugIn(false));
        char byte;
        EXPECT_LT(SocketReceive(own, &byte, 1), 0);  // otherwise it would wait for ever
        for (const int32_t fd : {own, peer, listener})
            (void)SocketClose(fd);
    }).join();
    if (!isAllowed)
        GTEST_SKIP() << "this machine doesn't allow tests a network namespace of their own";
}
