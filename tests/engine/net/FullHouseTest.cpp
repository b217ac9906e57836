// More clients connect than the engine can have open files.
#include "engine/support/ClientEngine.h"
#include "engine/support/OtherEngine.h"
#include "platform/Sockets.h"
#include <sys/resource.h>

using FullHouse = ClientEngine;

TEST_F(FullHouse, KeepsNobodyOutForGood)
{
    constexpr rlim_t kFiles = 100;
    rlimit own{};
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &own), 0);
    const rlimit few{kFiles, own.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &few), 0);
    OtherEngine engine({"sum.kq"});
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &own), 0);
    const uint32_t early = Open(uint32_t(engine.Port()));
    std::vector<int32_t> crowd;
    for (rlim_t i = 0; i < 2 * kFiles; i++) {
        crowd.push_back(SocketOpen(false));
        EXPECT_EQ(SocketConnect(crowd.back(), {0x7F000001, uint16_t(engine.Port())}), 0);
    }
    const std::string name = ReadText(early, kClassApplication, kAppName);
    EXPECT_FALSE(name.empty()) << "a client that was connected before all others is no longer served";
    std::ranges::for_each(crowd, SocketClose);
    const uint32_t late = Open(uint32_t(engine.Port()));
    EXPECT_EQ(ReadText(late, kClassApplication, kAppName), name);
    for (const uint32_t app : {early, late})
        EXPECT_EQ(JQAppRefRelease(app), kNoErr);
    EXPECT_EQ(engine.End(SIGTERM), 0) << engine.Said();
}
