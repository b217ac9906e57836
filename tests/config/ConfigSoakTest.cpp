// Two processes write settings at the same time. FQ_SOAK holds another number of seconds.
#include "ConfigServices.h"
#include <chrono>
#include <cstdlib>
#include <sys/wait.h>
#include <unistd.h>

namespace {

constexpr int32_t kKeys = 20;

std::string KeyOf(int32_t process, int32_t key) { return "process" + std::to_string(process) + ".key" + std::to_string(key); }

int32_t WriteForAWhile(int32_t process, std::chrono::milliseconds length)
{
    const auto end = std::chrono::steady_clock::now() + length;
    int32_t round = 0;
    do {
        round++;
        for (int32_t key = 0; key < kKeys; key++)
            if (CfgWrite(kCfgI32, KeyOf(process, key).c_str(), &round))
                std::abort();
    } while (std::chrono::steady_clock::now() < end);
    (void)!CfgWrite(kCfgI32, ("rounds" + std::to_string(process)).c_str(), &round);
    return round;
}

TEST_F(ConfigServices, TwoProcessesWriteAtOnce)
{
    const char* soak = std::getenv("FQ_SOAK");
    const std::chrono::milliseconds length(soak ? std::atoi(soak) * 1000 : 300);
    const pid_t other = fork();
    const int32_t rounds = WriteForAWhile(other ? 1 : 2, length);
    if (!other)
        _exit(0);
    int status = -1;
    waitpid(other, &status, 0);
    EXPECT_EQ(status, 0);
    int32_t theirRounds = 0;
    EXPECT_EQ(CfgGetDefault(kCfgI32, "rounds2", &theirRounds), kNoErr);
    int lost = 0;
    for (int32_t key = 0; key < kKeys; key++)
        for (int32_t process : {1, 2}) {
            int32_t round = 0;
            CfgGetDefault(kCfgI32, KeyOf(process, key).c_str(), &round);
            lost += round != (process == 1 ? rounds : theirRounds);
        }
    printf("rounds %d %d lost %d\n", rounds, theirRounds, lost);
    EXPECT_EQ(lost, 0);
}

}  // namespace
