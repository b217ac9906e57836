// Two processes write settings into one file at the same time.
#include "ConfigServices.h"
#include "support/Sequences.h"
#include <chrono>
#include <cstdlib>
#include <sys/wait.h>
#include <unistd.h>

namespace {

constexpr int32_t kKeys = 20;

// The number of the process is part of the name, so the two never write the same key. A wrong
// value can't come from one simply overwriting the other's key.
std::string KeyOf(int32_t process, int32_t key) { return "process" + std::to_string(process) + ".key" + std::to_string(key); }

// Writes the number of the round under every key. "rounds" has the number of the last one.
bool WriteForAWhile(int32_t process, std::chrono::milliseconds length)
{
    const auto end = std::chrono::steady_clock::now() + length;
    int32_t round = 0;
    bool isWritten = true;
    do {
        round++;
        for (int32_t key = 0; key < kKeys; key++)
            isWritten &= CfgWrite(kCfgI32, KeyOf(process, key).c_str(), &round) == kNoErr;
    } while (isWritten && std::chrono::steady_clock::now() < end);
    // Written after the last full round, when each key of this process holds the same number.
    return isWritten && CfgWrite(kCfgI32, ("rounds" + std::to_string(process)).c_str(), &round) == kNoErr;
}

int32_t Read(const std::string& name)
{
    int32_t value = -1;
    EXPECT_EQ(CfgGetDefault(kCfgI32, name.c_str(), &value), kNoErr) << name;
    return value;
}

TEST_F(ConfigServices, TwoProcessesLoseNothing)
{
    const std::chrono::milliseconds length = TimeToRun(std::chrono::milliseconds(300));
    const pid_t other = fork();
    ASSERT_GE(other, 0);
    // The child leaves with _exit, so it doesn't run the exit handlers it shares with the parent.
    // Its exit code says whether its writes succeeded.
    if (!other)
        _exit(WriteForAWhile(2, length) ? 0 : 1);
    EXPECT_TRUE(WriteForAWhile(1, length));
    int status = -1;
    waitpid(other, &status, 0);
    EXPECT_EQ(status, 0);

    for (int32_t process : {1, 2}) {
        // If one process had saved an outdated copy of the file, some of the other's keys would
        // lag behind this number.
        const int32_t rounds = Read("rounds" + std::to_string(process));
        RecordProperty("rounds" + std::to_string(process), rounds);
        for (int32_t key = 0; key < kKeys; key++)
            EXPECT_EQ(Read(KeyOf(process, key)), rounds) << KeyOf(process, key);
    }
}

}  // namespace
