#include "NetFixture.h"
#include "net/JQSocket.h"
#include "platform/Sockets.h"
#include "support/EngineThread.h"
#include <atomic>

namespace {

constexpr NCMessageKind kWithoutBodies = {[](const uint8_t*) { return 0u; }, [](uint8_t*) { return false; }};

}  // namespace

// A write has timed out in the middle of a message. The thread that stands in for the busy main thread must not send the rest after the gap.
TEST_F(NetTest, NobodySaysTheRestOfAMessageWithAGap)
{
    constexpr int32_t kWriteMs = 50, kLongerThanItTakesToStandIn = 2500;
    const uint32_t listener = Listen();
    JQSocket peer(SocketOpen(false));
    ASSERT_EQ(peer.Connect({0x7F000001, m_port}), 0);
    const uint32_t conn = Accept(listener);
    ASSERT_EQ(NCStandIn(conn, kWithoutBodies), kNoErr);
    const std::string part(16 << 20, 'a'), rest(1 << 20, 'b');  // more than the sockets can hold
    auto count = int32_t(part.size());
    ASSERT_EQ(NCWriteTimed(conn, part.data(), &count, kWriteMs, Note, 0), kInProgressErr);
    ASSERT_TRUE(NCLeaveRest(conn, {reinterpret_cast<const uint8_t*>(rest.data()), rest.size()}));
    EXPECT_EQ(Next().err, kNetTimeoutErr);
    std::atomic<bool> hasRest = false;
    const EngineThread reader([&] {
        std::string bytes(1 << 16, '\0');
        for (int32_t size = 0; (size = peer.Recv(bytes.data(), int32_t(bytes.size()))) > 0;)
            if (bytes.find('b') < size_t(size))
                hasRest = true;
    });
    ThSleep(kLongerThanItTakesToStandIn);
    EXPECT_FALSE(hasRest);
    EXPECT_EQ(NCTakeRest(conn), 0u);
    NCClose(conn);
    NCClose(listener);
}
