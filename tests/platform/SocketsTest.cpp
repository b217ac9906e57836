#include "platform/Sockets.h"
#include <cstring>
#include <gtest/gtest.h>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <thread>

// Of the calling thread's own network, which has no other cable.
static bool PlugIn(bool in)
{
    ifreq loopback{};
    std::strcpy(loopback.ifr_name, "lo");
    loopback.ifr_flags = in ? IFF_UP : 0;
    const int32_t fd = SocketOpen(true);
    const bool isDone = !ioctl(fd, SIOCSIFFLAGS, &loopback);
    (void)SocketClose(fd);
    return isDone;
}

TEST(Sockets, NoticePeersWhoVanishWithoutAWord)
{
    bool isAllowed = false;
    std::thread([&] {
        isAllowed = !unshare(CLONE_NEWNET) && PlugIn(true);
        if (!isAllowed)
            return;
        SocketAddress address{0x7F000001, 0};
        const int32_t listener = SocketOpen(false), peer = SocketOpen(false);
        ASSERT_EQ(SocketBind(listener, address) | SocketListen(listener, 1) | SocketGetAddress(listener, &address), 0);
        ASSERT_EQ(SocketConnect(peer, address), 0);
        const int32_t own = SocketAccept(listener, &address);
        ASSERT_EQ(SocketWatchPeer(own, 1000), 0);
        ASSERT_TRUE(PlugIn(false));
        char byte;
        EXPECT_LT(SocketReceive(own, &byte, 1), 0);  // else it waits for ever
        for (const int32_t fd : {own, peer, listener})
            (void)SocketClose(fd);
    }).join();
    if (!isAllowed)
        GTEST_SKIP() << "this machine gives nobody a network of his own";
}
