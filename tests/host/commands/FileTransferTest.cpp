/*
 * Transfers the same file three times, the second time under a limit on file sizes, and checks
 * that the failed transfer keeps the old content and the next one works.
 */
#include "host/HostUnits.h"
#include "net/PacketBlocks.h"
#include <csignal>
#include <fstream>
#include <sys/resource.h>

using FileTransfer = HostUnitTest;

// Files may not grow in this test, which has the same effect as a full disk.
TEST_F(FileTransfer, LeavesTheOldFileWhenItFails)
{
    const PathRef path("/c/settings.ini", PathRef::kStringUnix);
    AutoDSHandle<UHandle> flat;
    uint32_t size = 0;
    ASSERT_EQ(FlattenPathToHandle(&path, &size, flat.Slot()), kNoErr);
    const std::string start(reinterpret_cast<char*>(*flat.Get()), size);
    Host& host = ConnectAndEstablish();
    const auto transfer = [&](const std::string& content) {
        host.SendCommand(kOpTransferFile, start + content);
        return host.ReceiveMessage().header.error;
    };
    EXPECT_EQ(transfer("old"), kNoErr);

    rlimit old;
    ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &old), 0);
    // Only the soft limit is lowered, because a process without privileges couldn't raise the hard
    // one again.
    const rlimit small{1000, old.rlim_max};
    // By default this signal ends the process. Ignored, it lets the write beyond 1000 bytes return
    // an error.
    signal(SIGXFSZ, SIG_IGN);
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &small), 0);
    const MgErr err = transfer(std::string(5000, 'x'));
    // Lifted before anything else is checked, so that a failure can't leave the limit behind.
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &old), 0);
    EXPECT_NE(err, kNoErr);
    std::ifstream file(RootFolder() + "/c/settings.ini");
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), "old");
    EXPECT_EQ(transfer("new"), kNoErr);
}
